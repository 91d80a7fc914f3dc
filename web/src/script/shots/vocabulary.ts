// Video models know these words best in this form, whatever language the user speaks.
export const SHOT_SIZES = ["特写", "近景", "中景", "全景", "远景"] as const;
export const SHOT_ANGLES = ["平视", "俯拍", "仰拍", "侧机位"] as const;
export const SHOT_MOVEMENTS = ["固定", "推镜", "拉镜", "摇镜", "移镜", "跟镜"] as const;
