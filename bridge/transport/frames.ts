/** A message on its way through the page's threads, which hand its memory over to each other. */
export interface FrameFromPage {
  frame: ArrayBuffer;
  /** A blob waits in a port, for the thread that sends it. */
  parcels: (ArrayBuffer | MessagePort)[];
}
export interface FrameToPage {
  frame: ArrayBuffer;
  parcels: (ArrayBuffer | Blob)[];
}

/**
 * What the courier tells the page: a message, the number of a call whose answer was lost, or, with null, that the
 * connection was lost. When a port comes along, it is only that more is told there.
 */
export type Told = FrameToPage | number | null;
