/**
 * Names the two storage entries of the canvas store; the second key extends the first.
 */
export const CANVAS_STORE_KEY = "lumavane:canvas_store";
export const CANVAS_STORE_REPAIR_KEY = "lumavane:canvas_store:repair";
