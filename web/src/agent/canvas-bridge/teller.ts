import { isLost, listNodeTasks, type NodeTask, offerOf } from "../../canvas/agent/node-tasks.ts";
import { createTurns } from "../../canvas/agent/queue.ts";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { useManagedCatalog } from "../../generation/sources/managed-catalog.ts";
import { loadManagedModels } from "../../generation/sources/managed-models.ts";
import { NODE_GONE } from "../../generation/tasks/record.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import type {
  AgentGenerationTask,
  AgentModelEntry,
  AgentProjectEntry,
  AgentScriptEntity,
} from "../../lib/desktop/agent.ts";
import type { AgentBridge } from "../../lib/desktop/types.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { Channel } from "../../types/ai-config.ts";
import type { CanvasSnapshot, Project } from "../../types/canvas.ts";
import { isTerminalRemoteStatus } from "../../types/remote-task.ts";
import { listAgentModels } from "./agent-models.ts";
import { agentNodeOf } from "./agent-node.ts";
import { canvasChanges } from "./canvas-changes.ts";

/** Tells the host what the agent's tools look at. Only what changed since the last time travels. */
export function createTeller(agent: AgentBridge) {
  const inTurn = createTurns();
  const known = new Map<string, { snapshot: CanvasSnapshot; channels: readonly Channel[]; at: number }>();

  async function tellCanvas(canvasId: string): Promise<void> {
    const snapshot = canvasHost(canvasId).snapshot();
    const at = performance.now();
    if (!snapshot) return;
    const { config } = useAiConfigStore.getState();
    const before = known.get(canvasId);
    // What a node's endpoint takes is told with the node, and comes from the channels.
    const isKnown = before?.channels === config.channels;
    const scope = { projectId: snapshot.projectId, canvasId };
    for (const { nodes, ...piece } of canvasChanges(isKnown ? before.snapshot : undefined, snapshot)) {
      const told = nodes && { ...nodes, changed: nodes.changed.map((node) => agentNodeOf(node, config)) };
      // Until the last piece is there, the host would be wrong about what it knows.
      known.delete(canvasId);
      if (await agent.changeCanvasSnapshot(scope, { ...piece, ...(told && { nodes: told }) })) continue;
      return tellCanvas(canvasId);
    }
    known.set(canvasId, { snapshot, channels: config.channels, at });
  }

  const lists = [
    told(() => [useProjectStore.getState().projects], listProjects, agent.setProjects),
    told(
      () => [useAiConfigStore.getState().config, useManagedCatalog.getState().snapshot],
      listModels,
      agent.setModels,
    ),
    told(
      () => [useRemoteTaskStore.getState().tasks, useProjectStore.getState().projects],
      () => listNodeTasks(useRemoteTaskStore.getState().tasks).map(taskOf),
      agent.setGenerationStatus,
    ),
    told(
      () => [useScriptEntityStore.getState().entities, useProjectStore.getState().projects],
      listEntities,
      agent.setScriptEntities,
    ),
  ];

  return {
    /** Settles when the host knows these canvases, and everything else, as they are now. */
    async tell(canvasIds: Iterable<string>): Promise<void> {
      for (const list of lists) list.tell();
      await Promise.all([...new Set(canvasIds)].map((id) => inTurn(id, () => tellCanvas(id))));
    },
    /** Since when the host knows the canvas as it does now; nothing while it is being told. */
    toldAt: (canvasId: string): number | undefined => known.get(canvasId)?.at,
    /** Lists are told without an answer: now and then they go out once more, whether they changed or not. */
    renewLists(): void {
      for (const list of lists) list.forget();
    },
  };
}

/** A list that is told whole when one of its sources has changed it. Undefined stands for one that isn't read yet. */
function told<T>(sources: () => readonly unknown[], build: () => T | undefined, send: (list: T) => void) {
  let seen: readonly unknown[] = [];
  let last = "";
  return {
    tell() {
      const now = sources();
      if (now.length === seen.length && now.every((source, index) => source === seen[index])) return;
      const list = build();
      if (!list) return;
      seen = now;
      const text = JSON.stringify(list);
      if (text !== last) send(list);
      last = text;
    },
    forget() {
      seen = [];
      last = "";
    },
  };
}

const CAPABILITIES = ["image", "video", "audio", "text"] as const;

/** With the models of the user's plan, once they are read. Until then the agent would take it for one without any. */
function listModels(): AgentModelEntry[] | undefined {
  const { config } = useAiConfigStore.getState();
  const { snapshot } = useManagedCatalog.getState();
  const isPlanned = CAPABILITIES.some((capability) => usesPlan(config, capability));
  // It asks the cloud once a minute at most, and what comes is told the next time.
  if (isPlanned) loadManagedModels().catch(() => undefined);
  return isPlanned && !snapshot ? undefined : listAgentModels(config, snapshot?.models);
}

function listProjects(): AgentProjectEntry[] | undefined {
  const { hydrated, projects } = useProjectStore.getState();
  const entryOf = ({ id, title, canvases }: Project): AgentProjectEntry => ({
    projectId: id,
    title,
    canvases: canvases.map((canvas) => ({
      canvasId: canvas.id,
      title: canvas.title,
      nodeCount: canvas.nodes.length,
      connectionCount: canvas.connections.length,
      updatedAt: canvas.updatedAt,
    })),
  });
  return hydrated ? projects.map(entryOf) : undefined;
}

/** An entity stands once for each project that knows it: characters move with their canvas. */
function listEntities(): AgentScriptEntity[] | undefined {
  const { hydrated, entitiesByProject } = useScriptEntityStore.getState();
  if (!hydrated) return undefined;
  return useProjectStore.getState().projects.flatMap((project) =>
    entitiesByProject(project.id).map(({ createdAt: _, updatedAt: __, refs, ...entity }) => ({
      ...entity,
      projectId: project.id,
      refs: refs.map((slot) => ({
        id: slot.id,
        label: slot.label,
        state: slot.state,
        ...(slot.source && { source: slot.source }),
        ...(slot.nodeId && { nodeId: slot.nodeId }),
      })),
    })),
  );
}

/** Whoever reads only that it failed orders it anew. */
const NODE_WAS_DELETED = "节点已被删除：撤销删除会带回结果，用户没有要求就不要重新生成";

const isoTime = (time: number) => new Date(time).toISOString();

function taskOf({ task, runId }: NodeTask): AgentGenerationTask {
  const { target, status, phase, progress, remoteTaskId, error, submittedAt, deadlineAt, lastPolledAt } = task;
  const { nodeId, sourceNodeId, projectId, canvasId } = target;
  return {
    nodeId,
    ...(sourceNodeId && { sourceNodeId }),
    source: "remote_media",
    status,
    projectId,
    canvasId,
    ...(phase && { phase }),
    ...(progress !== undefined && { progress }),
    ...(remoteTaskId && { remoteTaskId }),
    ...(error && { error: error === NODE_GONE ? NODE_WAS_DELETED : error }),
    ...(isLost(task) && { nodeButton: offerOf(task) }),
    submittedAt: isoTime(submittedAt),
    deadlineAt: isoTime(deadlineAt),
    terminal: isTerminalRemoteStatus(status),
    updatedAt: isoTime(lastPolledAt ?? submittedAt),
    ...(runId && { runId }),
  };
}
