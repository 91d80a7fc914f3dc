/*
 * Shows a panorama picture that can be turned, or, as long as there is none, buttons to upload or
 * generate one. Content takes the source from the node itself or from upstream and draws Viewer or
 * Picker accordingly. Picker stores a chosen file and puts the result into the metadata, which
 * gives the node a source and so brings up Viewer. Viewer hands its div to showPanorama and keeps
 * only the state of loading; the function that it gets back must run before another source is
 * shown.
 */
import { useEffect, useRef, useState } from "./sdk/jsx-runtime.ts";
import { KEEPS_POINTER } from "./sdk/node-texts.ts";
import { showPanorama } from "./sdk/panorama-view.ts";
import type { NodeContext, PluginManifest } from "./sdk/types.ts";

/**
 * Ends with "Scene: " so that a description put behind it reads as the scene.
 */
const PROMPT =
  "A seamless 360-degree equirectangular panorama, 2:1 aspect ratio, full spherical VR photo, horizontally wrapping seamlessly at the left and right edges, no visible seam, no distortion artifacts, even horizon, no text, no watermark. Scene: ";

/** When a canvas opens, a picture may have its address of the last time; the one that works follows at once. */
const PATIENCE = 600;
const UNREADABLE = "全景图读取失败,请换 2:1 的 JPG/PNG 全景图";

/** The node's own picture, else the first one that flows into it. */
const sourceOf = (ctx: NodeContext): string =>
  ctx.node.metadata.content || ctx.getUpstream().find(({ metadata }) => metadata.content)?.metadata.content || "";

function Picker({ ctx }: { ctx: NodeContext }) {
  const file = useRef<HTMLInputElement>(null);
  const { text, muted, stroke, panel } = ctx.theme.node;
  const button = { padding: "7px 14px", borderRadius: 10, border: `1px solid ${stroke}`, background: panel };
  // Set when storing the chosen file fails; the hint below the buttons then gives way to the error
  // text.
  const [isLost, setLost] = useState(false);
  // A picture of many megabytes has no place in the text of the canvas.
  const take = (chosen: File | undefined) => {
    // Closing the file dialog without a choice gives undefined and changes nothing. What
    // storeImage resolves to is itself the change to the metadata.
    if (chosen) ctx.storeImage(chosen).then(ctx.updateMetadata, () => setLost(true));
  };
  return (
    <div
      style={{ display: "grid", height: "100%", placeContent: "center", justifyItems: "center", gap: 12, color: text }}
    >
      <span style={{ fontSize: 34 }}>🌐</span>
      <div {...KEEPS_POINTER} style={{ display: "flex", gap: 8, fontSize: 13 }}>
        <button type="button" style={button} onClick={() => file.current?.click()}>
          🖼 上传全景图
        </button>
        <button type="button" style={button} onClick={ctx.openPanel}>
          ✨ AI 生成
        </button>
      </div>
      <span style={{ fontSize: 12, color: muted }}>{isLost ? UNREADABLE : "支持 2:1 等距柱状全景图"}</span>
      <input
        ref={file}
        hidden
        type="file"
        accept="image/*"
        onChange={(event) => take(event.currentTarget.files?.[0])}
      />
    </div>
  );
}

function Viewer({ source }: { source: string }) {
  const parent = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<"loading" | "shown" | "failed">("loading");
  // Runs again for each source. The state goes back to loading first, or the last picture's result
  // would stand for the new one.
  useEffect(() => {
    setState("loading");
    if (!parent.current) return undefined;
    let timer = 0;
    const stop = showPanorama(parent.current, source, (isShown) => {
      // A failure is shown only after 600 ms. If another source comes sooner, say after 200 ms,
      // the cleanup clears the timer and the message never appears.
      if (isShown) setState("shown");
      else timer = Number(setTimeout(() => setState("failed"), PATIENCE));
    });
    // Both are needed: the timer may be waiting after the view has already ended itself, and stop
    // ends a view that is still loading. After stop, showPanorama does not call back.
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [source]);
  // The inner div is drawn in every state, because showPanorama needs it while the message still
  // lies on top. Without touchAction "none" the browser would take a finger's drag for scrolling.
  return (
    <div {...KEEPS_POINTER} style={{ position: "relative", height: "100%", background: "#000", touchAction: "none" }}>
      <div ref={parent} style={{ position: "absolute", inset: 0 }} />
      {state !== "shown" && (
        <div
          style={{
            position: "absolute",
            inset: 0,
            display: "grid",
            placeContent: "center",
            padding: 16,
            textAlign: "center",
            color: "#d6d3d1",
            fontSize: 13,
          }}
        >
          {state === "loading" ? "正在加载全景…" : UNREADABLE}
        </div>
      )}
    </div>
  );
}

function Content({ ctx }: { ctx: NodeContext }) {
  const source = sourceOf(ctx);
  return source ? <Viewer source={source} /> : <Picker ctx={ctx} />;
}

export default {
  id: "panorama",
  name: "3D 全景节点",
  version: "1.1.0",
  description: "查看 360° 等距柱状全景图,支持上传与 AI 生成,可从上游图片节点取图",
  nodes: [
    {
      type: "panorama:viewer",
      title: "3D 全景",
      icon: "🌐",
      description: "360° 全景查看器(上传 / AI 生成)",
      defaultSize: { width: 480, height: 300 },
      minimapColor: "#0ea5e9",
      interactionToggle: true,
      // Offers only the node's own picture; one that is merely shown from upstream gives null
      // here.
      resource: ({ metadata: { content } }) => (content ? { kind: "image", url: content } : null),
      useBuiltinPanel: {
        mode: "image",
        promptPrefix: PROMPT,
        writeBackToSelf: true,
        pictureSize: { width: 2048, height: 1024 },
      },
      // The second button depends on the node's own content, so it is absent while the picture
      // comes from upstream, where clearing would change nothing.
      toolbar: (ctx) => [
        {
          id: "panorama-generate",
          label: "AI 生成",
          icon: "✨",
          title: "用 AI 生成全景图(打开下方面板)",
          onClick: ctx.openPanel,
        },
        ...(ctx.node.metadata.content
          ? [
              {
                id: "panorama-reset",
                label: "换图",
                icon: "🔄",
                title: "清空当前全景图,重新上传",
                // The empty content counts as no picture in sourceOf, so the node falls back to an
                // upstream picture or to Picker. The references to the stored file go with it, so
                // none outlives the picture it belonged to.
                onClick: () =>
                  ctx.updateMetadata({ content: "", assetRef: undefined, storageKey: undefined, status: "idle" }),
              },
            ]
          : []),
      ],
      Content,
    },
  ],
} satisfies PluginManifest;
