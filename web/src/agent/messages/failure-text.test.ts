/*
 * Runs six failure texts through the translation into words and compares them in order; the last
 * two hold no known code and must come back unchanged. The expected words are Chinese, so the test
 * depends on that language being active.
 */
import { expect, test } from "vitest";
import { failureText } from "./failure-text.ts";

test("the host's codes become words, what a service says stays", () => {
  const texts = [
    "403: managed_quota_exhausted",
    "signed_out",
    "OAuth refresh failed for openai-codex: chatgpt_auth_required",
    "ENOSPC: no space left on device, write",
    "401 wrong key",
    "terminated",
  ];
  expect(texts.map(failureText)).toEqual([
    "套餐积分不足",
    expect.stringContaining("登录"),
    expect.stringContaining("AI"),
    expect.stringContaining("磁盘空间"),
    "401 wrong key",
    "terminated",
  ]);
});
