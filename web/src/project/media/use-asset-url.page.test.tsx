/*
 * Renders the hook in a browser against a hand-made bridge: its `read` counts the calls, and its
 * `onChanged` hands the listener over to the test, which can then fire file events at will. The
 * first test walks one asset through appearing, vanishing and coming back, and tells by the count
 * whether the bytes were fetched again. The second looks at every render, not just the last one.
 */
import { afterEach, expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import type { ProjectAssetChange, ProjectAssetRecord } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import type { AssetRef } from "../../types/media.ts";
import { useProjectStore } from "../store/project-store.ts";
import { readFilesAnew } from "./project-files.ts";
import { useAssetUrl } from "./use-asset-url.ts";

afterEach(() => {
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

test("an address follows its file: there, gone, back again", async () => {
  let emit: (event: ProjectAssetChange) => void = () => {};
  let reads = 0;
  const record = { projectId: "u", assetId: "a", revision: 1, mimeType: "text/plain" } as ProjectAssetRecord;
  const ref = { backend: "project-file", projectId: "u", assetId: "a", relativePath: "a", revision: 1 } as const;
  window.lumavane = {
    projectAssets: {
      read: async () => {
        reads += 1;
        return { ok: true, value: { record, bytes: new Uint8Array() } };
      },
      onChanged: (listener: typeof emit) => {
        emit = listener;
        return () => {};
      },
    },
  } as unknown as LumavaneBridge;
  useProjectStore.setState({ projects: [{ id: "u", workspacePath: "/u", canvases: [] } as never] });

  const asset = (props?: { ref: AssetRef | null }) => useAssetUrl(props?.ref, "fallback");
  const { result, rerender, act } = await renderHook(asset, { initialProps: { ref: null as AssetRef | null } });
  expect(result.current).toEqual({ url: "fallback", status: "ready" });
  await rerender({ ref: { ...ref } });
  await expect.poll(() => result.current).toEqual({ url: expect.stringMatching(/^blob:/), status: "ready" });
  // A new object with the same fields gives the same key, so the effect doesn't run again and the
  // count stays at 1.
  await rerender({ ref: { ...ref } });
  expect(reads).toBe(1);
  await act(() => emit({ type: "missing", ref }));
  expect(result.current).toEqual({ url: "fallback", status: "missing" });
  // The revision is still 1: the event alone, not a new reference, brings the second read.
  await act(() => emit({ type: "changed", record }));
  await expect.poll(() => result.current.status).toBe("ready");
  expect(reads).toBe(2);

  // The user has chosen another folder for the project.
  const { url } = result.current;
  await act(() => readFilesAnew("u"));
  await expect.poll(() => result.current.url).not.toBe(url);
  await act(() => emit({ type: "missing", ref }));
  // Works for a file that was reported missing, too. This is the fourth read, after the first one,
  // the change and the earlier call.
  await act(() => readFilesAnew("u"));
  await expect.poll(() => result.current.status).toBe("ready");
  expect(reads).toBe(4);
});

test("an address of an earlier page is never asked for", async () => {
  const urls: string[] = [];
  const { result } = await renderHook(() => {
    const asset = useAssetUrl(null, "blob:http://localhost/of-an-earlier-page");
    // A dead address rendered even once would already be requested, so each render counts.
    urls.push(asset.url);
    return asset;
  });
  expect(result.current.status).toBe("missing");
  expect(urls.join("")).toBe("");
});
