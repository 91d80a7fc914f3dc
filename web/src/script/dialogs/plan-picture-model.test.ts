/*
 * Checks in a table which model planPictureModel picks from a list, given the wanted ids and
 * whether the picture is made from text alone. Each row is run both ways, and the two results are
 * compared as a pair.
 */
import { expect, test } from "vitest";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import { planPictureModel } from "./plan-picture-model.ts";

/** Takes pictures with "+", needs them with "!". */
function model(text: string): ManagedModelDescriptor {
  // "mix+" gives the id mix with an optional image slot, "mix!" the same with a required one, and
  // "one" stays as it is and gets no slots.
  const id = text.replace(/[+!]$/, "");
  const slot = { field: "image", kind: "image", required: text.endsWith("!"), accept_types: [] };
  return { id, name: id, capability: "image", execution: "remote_task", ...(id !== text && { input_slots: [slot] }) };
}

test("a script's pictures begin with the chosen model where it can make them, else with the best one that can", () => {
  const FLUX = "flux/text-to-image";
  const BEST = "openai/gpt-image-2/image-to-image@2026";
  const cases: [models: string[], chosen: string, afterCharacters: string, fromText: string][] = [
    [[FLUX, "mix+", `${BEST}!`], "mix", "mix", "mix"],
    [[FLUX, "mix+", `${BEST}!`], FLUX, BEST, FLUX],
    [[FLUX, "mix+", `${BEST}!`], BEST, BEST, FLUX],
    [["image-2.5+", "Image 20+", "GPT Image 2+"], "gone", "GPT Image 2", "GPT Image 2"],
    [["old 图生图", FLUX], FLUX, "old 图生图", FLUX],
    [["one", FLUX], FLUX, FLUX, FLUX],
    [[], FLUX, "", ""],
  ];
  for (const [models, chosen, ...begun] of cases) {
    // false comes first to match the column order: afterCharacters, then fromText. The undefined
    // before the chosen id stands for a wanted model that isn't set.
    const found = [false, true].map((isFromText) =>
      planPictureModel(models.map(model), [undefined, chosen], isFromText),
    );
    expect(found, `${chosen} of ${models}`).toEqual(begun);
  }
});
