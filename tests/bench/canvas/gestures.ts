import type { CDPSession } from "playwright";
import type { Engine } from "./engines.ts";

/** Input events of one gesture, 60 a second. Every gesture ends where it began, so that it can be run again. */
export const EVENTS = 120;

export interface Mouse {
  wheel(dx: number, dy: number, ctrl?: boolean): Promise<unknown>;
  /** Moves the pressed pointer to a distance from where it was pressed. */
  move(dx: number, dy: number): Promise<unknown>;
}
export interface Gesture {
  zoom: number;
  press?: boolean;
  select?: number;
  /** With the prompt panel of a card open, which the other engine has none of. */
  panel?: boolean;
  step(i: number, mouse: Mouse, engine: Engine): Promise<unknown>;
}

/** 5 % a step: each engine reads the wheel in its own way. */
const ZOOM_STEP: Record<Engine, number> = { board: 8.3, yardstick: 37 };
const HALF = EVENTS / 2;
const back = (i: number) => (i < HALF ? i : EVENTS - 1 - i);

const zoomOutAndIn: Gesture["step"] = (i, mouse, engine) =>
  mouse.wheel(0, (i % 60 < 30 ? 1 : -1) * ZOOM_STEP[engine], true);

/** In this order: what is selected for the last drag stays selected. */
export const GESTURES: Record<string, Gesture> = {
  pan: { zoom: 0.5, step: (i, mouse) => mouse.wheel(i < HALF ? 24 : -24, i < HALF ? 18 : -18) },
  zoom: { zoom: 0.5, step: zoomOutAndIn },
  "drag one": { zoom: 0.5, press: true, step: (i, mouse) => mouse.move(back(i) * 10, back(i) * 6) },
  "drag 200": { zoom: 0.5, press: true, select: 200, step: (i, mouse) => mouse.move(back(i) * 6, back(i) * 4) },
  panel: { zoom: 0.5, panel: true, step: zoomOutAndIn },
  overview: { zoom: 0.05, step: (i, mouse) => mouse.wheel(i < HALF ? 6 : -6, i < HALF ? 4 : -4) },
};

export function mouseOf(session: CDPSession, [x, y]: readonly [number, number]): Mouse {
  const send = (event: object) =>
    session.send("Input.dispatchMouseEvent", { pointerType: "mouse", ...event } as Parameters<
      typeof session.send<"Input.dispatchMouseEvent">
    >[1]);
  return {
    wheel: (deltaX, deltaY, ctrl = false) =>
      send({ type: "mouseWheel", button: "none", x: 700, y: 420, deltaX, deltaY, modifiers: ctrl ? 2 : 0 }),
    move: (dx, dy) => send({ type: "mouseMoved", button: "left", buttons: 1, x: x + dx, y: y + dy }),
  };
}
