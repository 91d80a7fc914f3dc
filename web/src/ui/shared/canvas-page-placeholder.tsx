const GHOST = "absolute rounded-2xl border border-border/70 bg-(--canvas-surface) shadow-menu";
const BUTTONS = ["select", "image", "text", "video", "audio", "add", "more"];

/** Stands where a canvas is about to appear. */
export const CanvasPagePlaceholder = () => (
  <div
    aria-hidden
    data-slot="canvas-placeholder"
    className="@container relative size-full overflow-hidden bg-background"
  >
    <div
      className="absolute inset-0 opacity-60"
      style={{
        backgroundImage: "radial-gradient(circle, var(--canvas-dot) 1px, transparent 1px)",
        backgroundSize: "28px 28px",
      }}
    />
    <div className={`${GHOST} bottom-4 left-1/2 flex -translate-x-1/2 gap-1.5 p-1.5`}>
      {BUTTONS.map((name) => (
        <span key={name} className="size-9 rounded-xl bg-item-hover" />
      ))}
    </div>
    {/* Beside the agent in a small window they would lie under the bar. */}
    <div className={`${GHOST} @max-4xl:hidden bottom-16 left-4 h-40 w-60`} />
    <div className={`${GHOST} @max-4xl:hidden bottom-4 left-4 h-9 w-65`} />
  </div>
);
