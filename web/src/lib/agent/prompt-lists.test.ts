/*
 * Checks that the lists added to a prompt come off again and leave the typed text exactly as it
 * was.
 */
import { expect, test } from "vitest";
import { typedPrompt, withAttachedFiles, withMentionedNodes } from "./prompt-lists.ts";

/**
 * The double space and the brackets in the name must survive, and must not confuse the pattern
 * that looks for the details in brackets.
 */
const FILE = { relativePath: "uploads/a  photo (1).png", kind: "image", mimeType: "image/png", size: 12 };

test.each(["Look at @Image 3", "", "My list:\n\n- a: b", "Mentioned canvas nodes:\nnone"])(
  "what the program adds to %j comes off again",
  (text) => {
    const nodes = [{ marker: "@Image 3", nodeId: "image-x_1" }];
    // Nodes go first and files last, because `typedPrompt` removes them from the end in the
    // reverse order.
    const sent = withAttachedFiles(withMentionedNodes(text, nodes), [FILE, FILE]);
    expect(sent).toContain("Mentioned canvas nodes:\n- @Image 3: image-x_1\n\nAttached project files:\n");
    expect(sent).toContain("\n- uploads/a  photo (1).png (image, image/png, 12 bytes)");
    expect(typedPrompt(sent)).toBe(text);
    expect(typedPrompt(withAttachedFiles(text, [FILE]))).toBe(text);
    expect(withAttachedFiles(withMentionedNodes(text, []), [])).toBe(text);
  },
);
