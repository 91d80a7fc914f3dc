/*
 * Turns the confirmed shots of a script into film nodes on the canvas, or brings the films they
 * have up to date. What must be awaited, entity pictures and sounds, is prepared first; then a
 * single synchronous edit computes all nodes and connections from the state of that moment. Within
 * it, films come first, then the sounds beside them, then each film's lines, prompt and title, and
 * last the script's own record of which nodes belong to which shot. Notices at the end tell the
 * counts.
 */
import { videoGenMetadataPatch } from "../../lib/script/generation-templates.ts";
import { isAtWork } from "../../lib/script/node-picture.ts";
import { addShotVideoVersion, shotFilms, shotVideoTitle } from "../../lib/script/shot-nodes.ts";
import { applyNodeConfigPatch } from "../../project/model/node-factory.ts";
import { scriptOf, withOutput } from "../../project/model/script-node.ts";
import type { CanvasNode, Connection } from "../../types/canvas.ts";
import type { ScriptRecord, ScriptShot } from "../../types/script.ts";
import { connectionBetween } from "../generation/lineage.ts";
import { promptToSendAgain } from "../generation/prompt-text.ts";
import { errorText, findNode } from "../generation/run.ts";
import { placeEntityPictures } from "../generation/script/entity-pictures.ts";
import { readyFrame } from "../generation/script/ready-frame.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { filmReferences, linesInto, soundNodes } from "./film-input.ts";
import { createFilmNode } from "./film-node.ts";
import { entitiesOfShots, isConfirmed } from "./script-shot.ts";
import { placeSounds, readSounds, type SoundUrls } from "./shot-sounds.ts";

interface Lists {
  nodes: CanvasNode[];
  connections: Connection[];
}
interface Expansion extends Lists {
  created: number;
  /**
   * Confirmed shots that had a film already, counted even if nothing about it changed. Together
   * with created it makes up the number of confirmed shots.
   */
  updated: number;
  sounds: number;
  /** Shots whose film doesn't begin with its storyboard image, though it should. */
  withoutFrame: number;
}

/** Takes away the storyboard images of shots that are no longer in the script. */
function withoutLostFrames({ nodes, connections }: Lists, { template, output }: ScriptRecord): Lists {
  // Still a new object around the same arrays, so expandInto can replace its lists without
  // touching those it was given.
  if (!template?.storyboardFirst) return { nodes, connections };
  // All shots count here, confirmed or not: an image is lost only when its shot has left the
  // script. With shots a and b and images for a and c, only the image of c goes, along with its
  // lines.
  const shots = new Set(output.shots.map(({ shotId }) => shotId));
  const lost = Object.entries(output.storyboardNodes ?? {}).flatMap(([shotId, id]) => (shots.has(shotId) ? [] : [id]));
  return {
    nodes: nodes.filter(({ id }) => !lost.includes(id)),
    connections: connections.filter(
      ({ fromNodeId, toNodeId }) => !lost.includes(fromNodeId) && !lost.includes(toNodeId),
    ),
  };
}

/** The film of a shot with what it is to be made of next. What it shows already stays. */
function updateFilm(film: CanvasNode, shot: ScriptShot, { template }: ScriptRecord): CanvasNode {
  // The spread of the old metadata is what keeps the film's present content; only the prompt, the
  // composer's content and the template's video settings are replaced.
  return applyNodeConfigPatch(
    { ...film, metadata: { ...film.metadata, prompt: shot.finalPrompt, composerContent: undefined } },
    { ...videoGenMetadataPatch(template?.videoGen) },
  );
}

function expandInto(now: Lists, scriptNode: CanvasNode, script: ScriptRecord, urls: SoundUrls): Expansion {
  const { output } = script;
  const shots = output.shots.filter(isConfirmed);
  const lists = withoutLostFrames(now, script);
  const before = new Map(now.nodes.map((node) => [node.id, node]));
  const films = new Map<string, CanvasNode>();
  const fresh = new Set<string>();
  for (const shot of shots) {
    // The first film listed for the shot is the one brought up to date; its other versions are
    // left alone.
    const known = shotFilms(output, shot.shotId, before)[0]?.node;
    // The number of films made so far is the step on the stair: the third new one has index 2 and
    // starts 80 to the right of the first and 520 below it, before a free spot is sought.
    const film = known ?? createFilmNode({ scriptNode, script, shot, nodes: lists.nodes, index: fresh.size });
    films.set(shot.shotId, film);
    if (known) continue;
    fresh.add(shot.shotId);
    // The next film must see this one among the nodes, or it could be given the same spot.
    lists.nodes = [...lists.nodes, film];
  }
  const besideOf = (shotId: string) => films.get(shotId) ?? scriptNode;
  // Needs the finished map of films, since each sound is placed beside the film of its shot.
  const { bindings, ...placed } = placeSounds(lists.nodes, output, shots, { urls, besideOf });

  let { nodes } = placed;
  let { connections } = lists;
  for (const shot of shots) {
    const film = besideOf(shot.shotId);
    // What is being made was asked for as it stands there.
    if (isAtWork(film)) continue;
    const references = filmReferences(nodes, script, shot, bindings);
    // The former bindings count as well as the new ones. Otherwise the line of a replaced sound
    // would pass for one that the user drew, and would stay.
    const sounds = soundNodes(shot, output.shotAudioNodes, bindings);
    const { kept, isSame } = linesInto(film.id, references, { nodes, connections, sounds });
    const isNew = fresh.has(shot.shotId);
    // A film with the same references and prompt keeps its settings even if the template's have
    // changed since. Title and shotVideoRef are renewed in either case.
    const changed = isNew || !isSame || promptToSendAgain(film.metadata) !== shot.finalPrompt;
    const next = changed && !isNew ? updateFilm(film, shot, script) : film;
    const shotVideoRef = { scriptNodeId: scriptNode.id, shotId: shot.shotId };
    const titled = { ...next, title: shotVideoTitle(shot), metadata: { ...next.metadata, shotVideoRef } };
    nodes = nodes.map((node) => (node.id === film.id ? titled : node));
    const others = connections.filter(({ toNodeId }) => toNodeId !== film.id);
    // Only a new film gets a line from the script. An older one has it among the kept lines, and
    // if the user removed it, it isn't drawn again.
    connections = [...others, ...(isNew ? [connectionBetween(scriptNode.id, film.id)] : []), ...kept];
  }
  // The new entries are laid over the old, so films of shots that aren't confirmed now stay on
  // record. Entries of storyboard images that are gone from the canvas are dropped.
  nodes = withOutput(nodes, scriptNode.id, ({ expandedShotNodes, shotVideoVersions, storyboardNodes }) => ({
    shotAudioNodes: bindings,
    expandedShotNodes: {
      ...expandedShotNodes,
      ...Object.fromEntries([...films].map(([shotId, { id }]) => [shotId, id])),
    },
    shotVideoVersions: {
      ...shotVideoVersions,
      ...Object.fromEntries(
        [...films].flatMap(([shotId, { id }]) => {
          // A film that is listed already isn't added, so running this again makes no duplicate
          // versions.
          const versions = shotVideoVersions?.[shotId] ?? [];
          return versions.some(({ nodeId }) => nodeId === id) ? [] : [[shotId, addShotVideoVersion(versions, id)]];
        }),
      ),
    },
    ...(storyboardNodes && {
      storyboardNodes: Object.fromEntries(
        Object.entries(storyboardNodes).filter(([, id]) => nodes.some((node) => node.id === id)),
      ),
    }),
  }));
  // Counted on the finished nodes, and only where the template asks for the storyboard first.
  const withoutFrame = script.template?.storyboardFirst
    ? shots.filter(({ shotId }) => !readyFrame(nodes, script, shotId)).length
    : 0;
  return {
    nodes,
    connections,
    withoutFrame,
    created: fresh.size,
    updated: shots.length - fresh.size,
    sounds: placed.changed,
  };
}

/**
 * Gives each confirmed shot its film node with prompt, references and sounds, as one step of undo, and tells what it
 * did. Nothing is generated. It answers with false when the user was told why it can't be done.
 */
export async function expandScript(host: CanvasHost, scriptNodeId: string): Promise<boolean> {
  const confirmed = () => scriptOf(findNode(host, scriptNodeId))?.output.shots.filter(isConfirmed) ?? [];
  const shots = confirmed();
  if (shots.length === 0) {
    host.notify("info", host.t("canvas.scriptCompose.confirmFirst"));
    return false;
  }
  let urls: SoundUrls;
  try {
    await placeEntityPictures(host, scriptNodeId, entitiesOfShots(shots));
    // The nodes are fetched after the pictures were placed, not before, so that this sees the
    // canvas as it is by then.
    urls = await readSounds(shots, host.getNodes());
  } catch (error) {
    host.notify("error", errorText(host, error));
    return false;
  }
  let expansion: Expansion | undefined;
  host.edit((now) => {
    const node = now.nodes.find(({ id }) => id === scriptNodeId);
    const script = scriptOf(node);
    // The node may have gone during the waiting. Then no lists are handed back and expansion stays
    // undefined.
    if (!node || !script) return {};
    expansion = expandInto(now, node, script, urls);
    return { nodes: expansion.nodes, connections: expansion.connections };
  });
  if (!expansion) return false;
  const { updated, created, sounds, withoutFrame } = expansion;
  const summary = host.t("canvas.scriptStudio.syncSummary", { updated, created });
  const audio = sounds > 0 ? host.t("canvas.scriptStudio.syncAudioSummary", { audio: sounds }) : "";
  host.notify("info", summary + audio);
  if (withoutFrame > 0) host.notify("warning", host.t("canvas.scriptCompose.sbSkipped", { count: withoutFrame }));
  return true;
}
