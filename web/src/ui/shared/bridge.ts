/** The page runs in the desktop program, not as a plain web site. */
export const HAS_DESKTOP_BRIDGE = typeof window !== "undefined" && Boolean(window.lumavane);
export const HAS_AGENT_BRIDGE = HAS_DESKTOP_BRIDGE && Boolean(window.lumavane?.agent);
