/*
 * Shows what a workflow would be given: the prompt, and for each bound input the title of its
 * source. The references are bound by the same kind of call that may fail, so a failure is caught
 * and shown as a notice in place of the preview. Nothing is shown while there is neither an error
 * nor a context.
 */
import { useMemo } from "react";
import { bindAutodlReferences } from "../../generation/adapters/autodl/references.ts";
import type { AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { Collapsible } from "./parameter-form.tsx";
import { failureOf } from "./parameter-values.ts";
import type { ComposedRequest } from "./request-preview.tsx";
import { useSourceTitle } from "./source-title.ts";

/** Which reference becomes which input of a workflow. */
export function WorkflowPreview({ workflow, request }: { workflow: AutodlWorkflow; request: ComposedRequest }) {
  const { t, language } = useTranslation();
  const titleOf = useSourceTitle();
  const { context } = request;
  // biome-ignore lint/correctness/useExhaustiveDependencies: labels and failures are told in the language.
  const bound = useMemo(() => {
    // Filled from inside the callback, since failureOf hands back the failure and not the
    // bindings. If binding throws, the list stays empty.
    let bindings: ReturnType<typeof bindAutodlReferences>["bindings"] = [];
    const error =
      context &&
      failureOf(() => {
        bindings = bindAutodlReferences(workflow.id, context).bindings;
      });
    return { bindings, error };
  }, [workflow, context, language]);
  // An error of the request comes first; one from binding shows only without it. The early returns
  // must stay below the hooks above.
  const error = request.error ?? bound.error;
  if (error) return <InlineNotice kind="error">{error}</InlineNotice>;
  if (!context) return null;

  const media = [...context.referenceImages, ...context.referenceAudios, ...context.referenceVideos];
  // A source that is in none of the three lists is looked up with its id as the name, so a line
  // never lacks a text to fall back on.
  const sourceOf = (id: string) => titleOf(media.find((one) => one.id === id) ?? { id, name: id });
  return (
    <div className="text-xs">
      <Collapsible title={t("autodlGeneration.preview")}>
        <p className="max-h-40 select-text overflow-y-auto whitespace-pre-wrap break-words leading-relaxed">
          {workflow.prompt ? context.prompt : t("autodlGeneration.promptUnused")}
        </p>
        {bound.bindings.length > 0 && (
          <ul className="leading-5">
            {bound.bindings.map(({ field, label, sourceId }) => (
              <li key={field}>
                {label} ← {sourceOf(sourceId)}
              </li>
            ))}
          </ul>
        )}
      </Collapsible>
    </div>
  );
}
