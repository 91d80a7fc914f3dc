/** Stands in the answers and descriptions of all tools that start a generation. */
export const GENERATION_WAIT_HINT = `生成在提交后异步进行，工具返回不代表已经生成完毕。提交成功后立即调用 wait，传 nodeIds=[生成节点id]（图片建议 seconds=120，视频建议 seconds=300）；超时就带相同 nodeIds 再次 wait，连续多次超时则向用户报告。宿主只在全部节点到终态或有节点提前失败时返回，等待期间不发生模型调用；不带 nodeIds 的盲等只用于与生成无关的等待。wait 与 generation_get_status 不能放在同一批并行调用里。生成进行中再次触发会被拒绝（防重复计费），不要绕过状态查询直接重跑。`;

export const GENERATION_POLLING_RULES = `等待生成一律用 wait 的 nodeIds 模式（宿主轮询到终态或提前退出）；本工具只做即时查询：用户明确询问当前状态，或 wait 返回 not_found 之后。多个节点用 nodeIds 一次查完。terminal=true（succeeded、failed、timed_out、interrupted）后停止查询。submission_unknown 禁止重跑，只能继续查询到 deadlineAt。刚提交的任务可能尚未登记。`;
