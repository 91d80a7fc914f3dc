/*
 * Previews the request of a node whose model has a fal profile or, for video, an Autodl workflow,
 * and shows nothing for other models. The request is composed from the board with the same inputs
 * that the node draws on, and the outcome is either a context or an error text, never both. That
 * outcome goes to the endpoint preview or the workflow preview, which present it.
 */
import { useMemo } from "react";
import { useLibraryAssetResolver } from "../../generation/library/use-library-references.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import { formatGenerationError } from "../../generation/tasks/errors.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { composeNodeRequest, inputsSourceOf } from "../generation/node-request.ts";
import type { GenerationRequestContext } from "../generation/reference-input.ts";
import { useUpstreamInputs } from "../generation/use-inputs.ts";
import type { RequestPreviewProps } from "../node-settings/contract.ts";
import { getFalProfileForConfig } from "../node-settings/fal-config.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { EndpointPreview } from "./endpoint-preview.tsx";
import { WorkflowPreview } from "./workflow-preview.tsx";

/** What would go out now, or why nothing can. */
export type ComposedRequest = { context: GenerationRequestContext; error?: never } | { context?: never; error: string };

/** What will be sent, where the service refuses a request in which anything is missing. */
export function RequestPreview(props: RequestPreviewProps) {
  const profile = getFalProfileForConfig(props.config);
  // A profile takes precedence; a workflow is looked up only for video and only without one.
  const workflow = props.mode === "video" && !profile ? resolveAutodlWorkflow(props.config) : undefined;
  // Composing sits in a component of its own, so its hooks and subscriptions don't run for models
  // without a preview.
  return profile || workflow ? <StrictPreview {...props} profile={profile} workflow={workflow} /> : null;
}

type StrictPreviewProps = RequestPreviewProps & {
  profile: ReturnType<typeof getFalProfileForConfig>;
  workflow: ReturnType<typeof resolveAutodlWorkflow>;
};

function StrictPreview({ node, mode, config, prompt, profile, workflow }: StrictPreviewProps) {
  const request = useComposedRequest({ node, mode, config, prompt });
  if (profile) {
    return (
      <EndpointPreview profile={profile} config={config} options={node.metadata.providerOptions} request={request} />
    );
  }
  return workflow ? <WorkflowPreview workflow={workflow} request={request} /> : null;
}

function useComposedRequest({ node, mode, config, prompt }: RequestPreviewProps): ComposedRequest {
  const { board } = useCanvas();
  const { language } = useTranslation();
  const resolveAsset = useLibraryAssetResolver();
  // The inputs may belong to another node than this one, so their source is worked out from the
  // connections first.
  const sourceId = useCanvasState(({ nodes, connections }) =>
    inputsSourceOf({ nodeId: node.id, mode, config, nodes, connections }),
  );
  // The result is not passed on. It serves as a dependency below, so that a change upstream
  // composes the request again.
  const inputs = useUpstreamInputs(sourceId, { strictReferences: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the node, its inputs and the language tell when to compose anew.
  return useMemo(() => {
    // Read at the moment of composing, which keeps nodes and connections out of the dependencies;
    // otherwise every edit on the board would compose anew.
    const { nodes, connections } = board.getState();
    try {
      return {
        context: composeNodeRequest({ nodeId: node.id, mode, config, prompt, nodes, connections, resolveAsset }),
      };
    } catch (error) {
      // The memo keeps this text, so without `language` among the dependencies it would stay in
      // the former language.
      return { error: formatGenerationError(error) };
    }
  }, [node, inputs, mode, config, prompt, resolveAsset, board, language]);
}
