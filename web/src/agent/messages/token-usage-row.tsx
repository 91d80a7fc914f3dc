/*
 * Shows three token counts of a model call, each moving smoothly to its new value. The spring runs
 * frame by frame in a hook, and each count has its own.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { TokenUsage } from "../state/conversation-store.ts";

/**
 * Each name is both a field of the usage and the end of a text key, so the two must stay alike.
 */
const PARTS = ["input", "cached", "output"] as const;

/** The tokens of the latest call of the model. */
export function TokenUsageRow({ usage }: { usage: TokenUsage }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-wrap justify-center gap-x-3 px-4 pb-1.5 text-[11px] text-muted-foreground tabular-nums">
      <span>{t("agent.chat.latestCall")}</span>
      {PARTS.map((part) => (
        <Count key={part} label={t(`agent.chat.${part}`)} value={usage[part]} />
      ))}
    </div>
  );
}

/**
 * The spoken label takes the real value, not the moving one, so a screen reader isn't given
 * numbers from halfway.
 */
function Count({ label, value }: { label: string; value: number }) {
  const { language } = useTranslation();
  const shown = Math.round(useSpring(value)).toLocaleString(language);
  return (
    <span role="img" aria-label={`${label} ${value.toLocaleString(language)}`}>
      {label} {shown}
    </span>
  );
}

/**
 * The damping lies above 2·√(110 · 0.7) ≈ 17.5, so the number settles without swinging past its
 * target.
 */
const SPRING = { stiffness: 110, damping: 24, mass: 0.7 };

/** Follows a number as a spring does. */
function useSpring(target: number): number {
  const [value, setValue] = useState(target);
  // Where the number stands now. It outlives a change of target, so a new run starts from there,
  // though with no speed.
  const at = useRef(target);
  useEffect(() => {
    let frame = 0;
    let speed = 0;
    let last = performance.now();
    const move = (now: number) => {
      // After a pause of the page the spring would overshoot for ever.
      const seconds = Math.min(0.03, (now - last) / 1000);
      last = now;
      // From 100 to 200, a first frame of 0.016 s gives a speed of about 251 and moves the number
      // to about 104.
      speed += ((SPRING.stiffness * (target - at.current) - SPRING.damping * speed) / SPRING.mass) * seconds;
      at.current += speed * seconds;
      // A spring only comes closer and closer, so near the end the exact target is set and the
      // frames stop.
      const rests = Math.abs(target - at.current) < 0.5 && Math.abs(speed) < 1;
      if (rests) at.current = target;
      setValue(at.current);
      if (!rests) frame = requestAnimationFrame(move);
    };
    if (at.current !== target) frame = requestAnimationFrame(move);
    return () => cancelAnimationFrame(frame);
  }, [target]);
  return value;
}
