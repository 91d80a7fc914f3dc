import { keptRef } from "../../../project/media/project-assets.ts";
import type { Board } from "../board.ts";
import type { MediaRenewal } from "../renew-media.ts";
import type { Camera } from "./camera.ts";
import { coverOf } from "./covers.ts";
import type { FrameLayer } from "./frame-layer.ts";
import { finishedCopy, smallCopy } from "./image-copies.ts";

/** More pictures at once would cost more to draw than a frame has time for: then they keep their plain colour. */
const MOST_PICTURES = 300;
/** The smallest copy that whole frames use: most of them are there already. */
const EDGE = 256;
const REST = 200;

/** With no more of a kind than this in view, those that nobody has read yet are read too, a few at a time. */
const FEW = 100;
const READS_AT_ONCE = 8;
/** For its still a film is read whole, so more than this together in view keep their plain colour. */
const MOST_FILM_BYTES = 500_000_000;

/**
 * Gives the simple faces of pictures a small copy, and those of films a still, whenever the camera rests. On a large
 * board only pictures that this session has read or brought in take part, and no films: looking at it as a whole must
 * not read all its files.
 */
export function showFarPictures(
  board: Board,
  camera: Camera,
  frames: FrameLayer,
  media: Pick<MediaRenewal, "isRead" | "ready">,
): () => void {
  let timer = 0;
  let stopped = false;
  /** Pictures that came while the canvas is open: their addresses work, though no whole frame has shown them yet. */
  const fresh = new Set<string>();
  /** The address of the picture that a face shows. */
  const painted = new WeakMap<HTMLElement, string>();
  const paint = (element: HTMLElement, url: string, copy: string) => {
    painted.set(element, url);
    element.style.background = `center / cover url("${copy}")`;
  };
  const inViewOf = (type: string) =>
    [...frames.simple()].filter(([id]) => {
      const node = board.node(id);
      return node?.type === type && node.metadata.content;
    });
  const showFilms = () => {
    const films = inViewOf("video");
    const bytes = films.reduce((sum, [id]) => sum + (board.node(id)?.metadata.bytes ?? 0), 0);
    if (films.length > FEW || bytes > MOST_FILM_BYTES) return;
    for (const [id, element] of films) {
      const metadata = board.node(id)?.metadata ?? {};
      const { content: url = "" } = metadata;
      if (painted.get(element) === url) continue;
      painted.set(element, url);
      void coverOf({ kind: "video", assetRef: keptRef(metadata), url }).then((still) => {
        if (still && painted.get(element) === url) paint(element, url, still);
      });
    }
  };
  const look = () => {
    showFilms();
    const inView = inViewOf("image");
    const pictures = inView.filter(([id]) => media.isRead(id) || fresh.has(id));
    if (inView.length <= FEW && pictures.length < inView.length) {
      const unread = inView.flatMap(([id]) => (media.isRead(id) || fresh.has(id) ? [] : [id]));
      media.ready(unread.slice(0, READS_AT_ONCE)).then(lookLater, () => undefined);
    }
    if (pictures.length > MOST_PICTURES) {
      for (const [, element] of pictures) {
        element.style.background = "";
        painted.delete(element);
      }
      return;
    }
    for (const [id, element] of pictures) {
      const { content: url = "", naturalWidth: width, naturalHeight: height } = board.node(id)?.metadata ?? {};
      if (painted.get(element) === url || !width || !height) continue;
      const known = finishedCopy(url, EDGE);
      if (known) paint(element, url, known);
      else
        smallCopy(url, { width, height }, EDGE).then(
          (copy) => paint(element, url, copy),
          // An address may have died since the picture was shown last: read anew, it has another.
          () => fresh.delete(id) && lookLater(),
        );
    }
  };
  const lookLater = () => {
    clearTimeout(timer);
    if (!stopped) timer = Number(setTimeout(look, REST));
  };
  const stop = [
    camera.subscribe(lookLater),
    frames.subscribe(lookLater),
    board.onContent(({ nodes }) => {
      for (const { id } of nodes.added) fresh.add(id);
      for (const { before, after } of nodes.changed) {
        if (before.metadata.content !== after.metadata.content) fresh.add(after.id);
      }
      if (nodes.added.length > 0 || nodes.changed.length > 0) lookLater();
    }),
  ];
  lookLater();
  return () => {
    stopped = true;
    clearTimeout(timer);
    for (const end of stop) end();
  };
}
