import { expect, test } from "vitest";
import { refusedBy } from "./errors.ts";

test.each([
  ['{"error":"model_busy"}', "model_busy"],
  ['{"error":{"message":"Too long"}}', "Too long"],
  ["<html><head><style>b{}</style></head><h1>502 Bad Gateway</h1></html>", "服务返回了 HTML 错误页（502 Bad Gateway）"],
  // Nobody on a plan has an address or key to look after.
  ["", "套餐模型暂时不可用，请重试。"],
])("a refusal of %s is told in words", (answer, words) => {
  expect(refusedBy(502, answer)).toMatchObject({ message: words, status: 502 });
});
