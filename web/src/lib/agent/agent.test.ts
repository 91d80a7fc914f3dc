/*
 * Feeds raw values to the readers of agent events, sessions, questions and attachments, and checks
 * what each makes of them. Refusal shows as undefined, which for a status means that the session
 * keeps the one it has.
 */
import { expect, test } from "vitest";
import { attachmentKindOf } from "./attachment-kinds.ts";
import { parseSessionEnvelope, sessionStatusFromAgentEvent } from "./envelope.ts";
import { parseUserInputPayload } from "./requests.ts";
import { isValidSessionId, parseSessionEntryRange, parseSessionScope } from "./session.ts";

test("an event that can't be read leaves a session's status as it is", () => {
  // Only the boolean true counts as a retry, so the text "true" gives "idle". Two empty lists are
  // a readable, empty queue; a missing list makes the event unreadable and gives no status.
  const cases: [type: string, payload: unknown, status: string | undefined][] = [
    ["agent_end", { willRetry: true }, "running"],
    ["agent_end", { willRetry: "true" }, "idle"],
    ["queue_update", { followUp: [], steering: ["more"] }, "queued"],
    ["queue_update", { followUp: [], steering: [] }, "idle"],
    ["queue_update", { followUp: ["more"] }, undefined],
    ["message_start", {}, undefined],
  ];
  for (const [type, payload, status] of cases) expect(sessionStatusFromAgentEvent("agent", type, payload)).toBe(status);
  // The kind decides here before the type is looked at, so any type will do.
  expect(sessionStatusFromAgentEvent("session_compact_failed", "anything", {})).toBe("error");
});

test("what doesn't keep to the form is refused whole", () => {
  expect(["a", "A-1.b_2"].every(isValidSessionId)).toBe(true);
  expect(["", "-a", "a.", "a b", "é", "../a", 1].some(isValidSessionId)).toBe(false);
  expect(parseSessionScope({ projectId: "p", canvasId: "" })).toBeUndefined();
  expect(parseSessionScope({ projectId: "p", canvasId: "c", more: 1 })).toEqual({ projectId: "p", canvasId: "c" });
  // `Array(3)` spreads into three undefined values: null, a list and an empty id are refused,
  // while undefined and an empty object mean the whole range.
  expect([undefined, {}, null, [], { fromEntryId: "" }].map(parseSessionEntryRange)).toEqual([{}, {}, ...Array(3)]);
  expect(parseSessionEnvelope({ sessionId: "a", kind: "agent", payload: null })).toBeUndefined();
  // Zero is falsy but still a payload; only null and undefined are refused.
  expect(parseSessionEnvelope({ sessionId: "a", kind: "agent", payload: 0 })).toBeDefined();
});

test("one bad question drops the form", () => {
  const flags = { allowOther: true, allowComment: false, required: true };
  const good = {
    id: "q",
    type: "radio",
    prompt: "Which?",
    label: "Style",
    options: [{ value: "a", label: "A" }],
    ...flags,
  };
  const payload = (questions: unknown[]) => ({
    type: "request",
    request: { requestId: "r", method: "form", questions },
  });
  expect(parseUserInputPayload(payload([good]))).toEqual(payload([good]));
  expect(parseUserInputPayload(payload([good, { ...good, type: "slider" }]))).toBeUndefined();
  // A form without questions is refused as well, though an empty list holds no bad element.
  expect(parseUserInputPayload(payload([]))).toBeUndefined();
});

test("a file's type says what it is, else its name", () => {
  // "constructor" is a name that plain objects inherit; it must not be found in the type tables.
  // The unknown "application/octet-stream" falls through to the extension.
  const cases: [name: string, type: string | undefined, kind: string | undefined][] = [
    ["a.txt", "IMAGE/PNG; q=1", "image"],
    ["Slides.PPTX", undefined, "presentation"],
    ["scene.glb", "application/octet-stream", "glb"],
    ["program.exe", "", undefined],
    ["constructor", "constructor", undefined],
  ];
  for (const [name, type, kind] of cases) expect(attachmentKindOf(name, type)).toBe(kind);
});
