/*
 * Lays out the fields of one shot and turns what is entered into patches for the studio's update.
 * The values shown come from the shot passed in, so an edit becomes visible when the changed
 * script comes back through the props. Description and sounds build their patches in their own
 * components, the other fields share one helper here. Deleting asks first, then takes the shot out
 * and clears the selection.
 */
import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { ScriptShot } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirm } from "../../ui/controls/confirm.tsx";
import { Field } from "../../ui/controls/field.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useStudio } from "../studio-context.ts";
import { ComboField } from "./combo-field.tsx";
import { DescriptionBox } from "./description-box.tsx";
import { DurationField } from "./duration-field.tsx";
import { deleteShot, editShot, hasNodes } from "./edit-shots.ts";
import { paddedNo } from "./shot-row.tsx";
import { SoundField } from "./sound-field.tsx";
import { SHOT_ANGLES, SHOT_MOVEMENTS, SHOT_SIZES } from "./vocabulary.ts";

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-3">
    <h3 className="font-medium text-muted-foreground text-xs">{title}</h3>
    {children}
  </section>
);

/** Everything that can be said of one shot. */
export function ShotInspector({ shot }: { shot: ScriptShot }) {
  const { t } = useTranslation();
  const { script, update, selectShot } = useStudio();
  const { shotId } = shot;
  // Passes a key such as "shot_1:mood" along with the patch, so that each field of each shot has
  // its own. A patch with equal values leaves the script as it is. A real change also drops the
  // shot's finalPrompt and sets composed to false, even if it is just the mood.
  const edit = (patch: Partial<ScriptShot>, field?: string) =>
    update(editShot(shotId, patch), field && `${shotId}:${field}`);

  // The shot id is the one from the render in which the button was pressed, so the answer applies
  // to that shot even if another is selected while the dialog is open.
  const remove = async () => {
    // The longer text with a description appears when storyboard nodes, video versions or an audio
    // node are recorded for the shot. Otherwise a title is enough.
    const isConfirmed = await confirm({
      ...(hasNodes(script, shotId)
        ? { title: t("canvas.scriptStudio.deleteShotTitle"), description: t("canvas.scriptStudio.deleteShotContent") }
        : { title: t("canvas.scriptStudio.deleteShotConfirm") }),
      confirmText: t("canvas.scriptStudio.deleteShotOk"),
      cancelText: t("canvas.scriptStudio.deleteShotCancel"),
      danger: true,
    });
    if (!isConfirmed) return;
    update(deleteShot(shotId));
    // The selection would otherwise keep the id of a shot that was just taken out.
    selectShot(undefined);
  };
  // The field name serves as the property read, the property patched and the end of the update
  // key. Text entered for "angle" becomes { angle: text } under the key of that shot and field.
  const combo = (field: "shotSize" | "angle" | "movement", label: string, options: readonly string[]) => (
    <Field label={label}>
      <ComboField
        label={label}
        options={options}
        value={shot[field]}
        onChange={(text) => edit({ [field]: text }, field)}
      />
    </Field>
  );
  // The description, duration and sound fields hold state of their own, such as a half-typed
  // number or an open list. Their keys contain the shot id, so another shot mounts them anew and
  // none of it carries over. The two sound fields share a parent and need the slot in their keys
  // as well.
  return (
    <div className="grid content-start gap-5 rounded-2xl border border-border bg-card p-4">
      <div className="flex items-baseline gap-2">
        <h2 className="font-semibold text-base tabular-nums">SH {paddedNo(shot.no)}</h2>
        <span className="text-muted-foreground text-xs">
          {t(shot.origin === "generated" ? "canvas.scriptStudio.originGenerated" : "canvas.scriptStudio.originManual")}
        </span>
      </div>
      <Group title={t("canvas.scriptStudio.groupDescription")}>
        <DescriptionBox key={shotId} shot={shot} />
      </Group>
      <Group title={t("canvas.scriptStudio.groupLanguage")}>
        <div className="grid grid-cols-3 gap-3">
          {combo("shotSize", t("canvas.scriptStudio.colShotSize"), SHOT_SIZES)}
          {combo("angle", t("canvas.scriptStudio.colAngle"), SHOT_ANGLES)}
          {combo("movement", t("canvas.scriptStudio.colMovement"), SHOT_MOVEMENTS)}
          <Field label={t("canvas.scriptStudio.colDuration")}>
            <DurationField
              key={shotId}
              label={t("canvas.scriptStudio.colDuration")}
              value={shot.duration}
              onChange={(duration) => edit({ duration }, "duration")}
            />
          </Field>
          <Field label={t("canvas.scriptStudio.colMood")} className="col-span-2">
            <Input value={shot.mood} onChange={({ target }) => edit({ mood: target.value }, "mood")} />
          </Field>
        </div>
      </Group>
      <Group title={t("canvas.scriptStudio.groupSound")}>
        <div className="grid grid-cols-2 gap-3">
          <SoundField key={`${shotId}:sfx`} shot={shot} slot="sfx" label={t("canvas.scriptStudio.colSfx")} />
          <SoundField
            key={`${shotId}:dialogue`}
            shot={shot}
            slot="dialogue"
            label={t("canvas.scriptStudio.colDialogue")}
          />
        </div>
      </Group>
      <Button variant="ghost" className="-ml-3 w-fit text-danger" onClick={() => void remove()}>
        <Trash2 aria-hidden />
        {t("canvas.scriptStudio.deleteShot")}
      </Button>
    </div>
  );
}
