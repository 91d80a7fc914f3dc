/*
 * Turns a description into text and chips for an editable box, and reads a chip back into the
 * token or the name it stands for. The entity's id travels in a data attribute of the chip, so a
 * description can be rebuilt from the elements alone, without the list of entities.
 */
import { entityToken, parseDescription } from "../../lib/script/rich-text.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { ENTITY_GROUPS } from "./entity-groups.ts";

type Named = Pick<ScriptEntity, "id" | "name" | "group">;

/** A character, scene or prop in a text box. One that is gone keeps its place. */
export function entityChip(entityId: string, entity: Named | undefined): HTMLElement {
  const chip = document.createElement("span");
  // Keeps the caret out of the chip, so its name can't be edited letter by letter and drift from
  // the entity.
  chip.contentEditable = "false";
  chip.dataset.entityId = entityId;
  chip.className = cn(
    "mx-0.5 inline-block cursor-default select-all rounded-md px-1.5 font-medium leading-5",
    ENTITY_GROUPS[entity?.group ?? "character"].chip,
    !entity && "opacity-60",
  );
  // Set as text, so a name with angle brackets shows as it was typed. A missing entity shows "?"
  // but keeps its id.
  chip.textContent = entity?.name ?? "?";
  return chip;
}

/**
 * Gives a falsy value for an element without an entity id, by which callers can tell chips from
 * other elements.
 */
export const entityMarkerOf = ({ dataset }: HTMLElement): string | undefined =>
  dataset.entityId && entityToken(dataset.entityId);

export const entityNameOf = ({ textContent }: HTMLElement): string => textContent ?? "";

/** Draws a description with chips for its entities. */
export const drawDescription =
  (entities: readonly Named[]) =>
  (value: string): (string | HTMLElement)[] =>
    parseDescription(value).map((run) =>
      run.t === "text"
        ? run.v
        : entityChip(
            run.entityId,
            entities.find(({ id }) => id === run.entityId),
          ),
    );
