/*
 * Turns an asset reference into an address for display and keeps it current. The reference is
 * reduced to a text key, and an effect that depends on this key resolves the address and then
 * listens for file events: a change resolves again, a loss brings back the fallback. A counter
 * inside the effect decides whose answer may still set the state.
 */
import { useEffect, useRef, useState } from "react";
import { assertNever } from "../../lib/assert-never.ts";
import type { AssetRef } from "../../types/media.ts";
import { onLibraryAssetChanged } from "./library-files.ts";
import { livingUrl } from "./object-urls.ts";
import { isCanvasAssetMissing, onCanvasAssetChanged, resolveCanvasAssetUrl } from "./project-assets.ts";

export interface AssetUrl {
  url: string;
  status: "loading" | "ready" | "missing";
}

/** Equal for two references to the same content. */
export function assetRefKey(ref: AssetRef): string {
  switch (ref.backend) {
    case "project-file":
      return `p:${ref.projectId}:${ref.assetId}:${ref.revision}`;
    case "library-file":
      return `l:${ref.assetId}:${ref.revision}`;
    case "indexeddb":
      return `i:${ref.storageKey}`;
    default:
      return assertNever(ref);
  }
}

/** Tells when a file on disk changed or is gone; media in the page's own database never change. */
export function onFileChanged(ref: AssetRef, listener: (event: { type: "changed" | "missing" }) => void) {
  if (ref.backend === "project-file") return onCanvasAssetChanged(ref.projectId, ref.assetId, listener);
  return ref.backend === "library-file" ? onLibraryAssetChanged(ref.assetId, listener) : undefined;
}

/** A displayable address for a reference, which follows the file on disk. */
export function useAssetUrl(ref: AssetRef | null | undefined, content = ""): AssetUrl {
  const fallback = livingUrl(content);
  // When `livingUrl` had to replace the content and no reference can stand in for it, the status
  // is "missing" instead of "ready".
  const isLost = fallback !== content;
  const [state, setState] = useState<AssetUrl>({ url: fallback, status: ref ? "loading" : "ready" });
  const latest = useRef(ref);
  // The effect runs by key, not by object; through this it still finds the reference of the latest
  // render.
  latest.current = ref;
  const key = ref ? assetRefKey(ref) : null;

  useEffect(() => {
    const current = key === null ? null : latest.current;
    if (!current) {
      setState({ url: fallback, status: isLost ? "missing" : "ready" });
      return;
    }
    setState({ url: fallback, status: "loading" });
    let newest = 0;
    const resolve = async () => {
      newest += 1;
      const turn = newest;
      const url = await resolveCanvasAssetUrl(current, fallback);
      // If turn 1 answers after turn 2 has begun, 1 !== 2 and the older address is dropped.
      if (turn !== newest) return;
      const isMissing = isCanvasAssetMissing(current) || !url;
      setState(isMissing ? { url: fallback, status: "missing" } : { url, status: "ready" });
    };
    void resolve();
    const off = onFileChanged(current, (event) => {
      if (event.type === "changed") {
        void resolve();
        return;
      }
      // Outdates a resolve that is still under way, or its answer would cover up the loss.
      newest += 1;
      setState({ url: fallback, status: "missing" });
    });
    return () => {
      // Turns count from 1, so none that is pending equals -1 and late answers are dropped.
      newest = -1;
      off?.();
    };
  }, [key, fallback, isLost]);

  return state;
}
