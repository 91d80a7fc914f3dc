import { availableParallelism, loadavg } from "node:os";

/** What one gesture on one board showed: the middle one of several runs. */
export interface Row {
  gesture: string;
  count: number;
  engine: "board" | "yardstick";
  fps: number;
  /** 95 % of the frames came within this many milliseconds. */
  p95: number;
  max: number;
  /** Milliseconds from the request for the page until it can be worked on. */
  load: number;
  /** Nodes with their whole content. */
  whole: number;
}

/** What a user feels as smooth on a machine with 8 cores and no GPU. */
const SMOOTH = { fps: 58, p95: 17.5, max: 100 };
const EXCELLENT: Record<string, Partial<typeof SMOOTH>> = {
  pan: SMOOTH,
  zoom: SMOOTH,
  "drag one": SMOOTH,
  "drag 200": { ...SMOOTH, p95: 34 },
  panel: SMOOTH,
  overview: { fps: 55 },
};
const READY_WITHIN = 1500;
const MOST_WHOLE = 250;
/** Two engines that both keep up differ by less than this from run to run. */
const SAME_FPS = 1;

/** What keeps the row from being excellent. */
export function faultsOf(row: Row, yardstick: Row | undefined): string[] {
  const { fps = 0, p95 = Infinity, max = Infinity } = EXCELLENT[row.gesture] ?? {};
  const faults: [boolean, string][] = [
    [row.fps < fps, `${row.fps.toFixed(0)} frames a second, wanted ${fps}`],
    [row.p95 > p95, `95 % of frames within ${row.p95.toFixed(1)} ms, wanted ${p95}`],
    [row.max > max, `a frame of ${row.max.toFixed(0)} ms, wanted ${max} at most`],
    [row.load > READY_WITHIN, `ready after ${row.load.toFixed(0)} ms, wanted ${READY_WITHIN}`],
    [row.whole >= MOST_WHOLE, `${row.whole} whole nodes, wanted fewer than ${MOST_WHOLE}`],
    [
      yardstick !== undefined && row.fps < yardstick.fps - SAME_FPS,
      `slower than the flow library: ${row.fps.toFixed(0)} to ${yardstick?.fps.toFixed(0)}`,
    ],
  ];
  return faults.filter(([isFault]) => isFault).map(([, text]) => text);
}

/** Prints whether the board is excellent, and each row that isn't. */
export function printVerdict(rows: readonly Row[]): void {
  const boards = rows.filter(({ engine }) => engine === "board");
  const faults = boards.flatMap((row) => {
    const { gesture, count } = row;
    const yardstick = rows.find((one) => one.engine === "yardstick" && one.gesture === gesture && one.count === count);
    return faultsOf(row, yardstick).map((fault) => `  ${gesture} at ${count} nodes: ${fault}`);
  });
  console.log(faults.length > 0 ? `\nNot excellent yet:\n${faults.join("\n")}` : "\nExcellent in every row.");
  const [busy = 0] = loadavg();
  const cores = availableParallelism();
  if (busy > cores) {
    console.log(
      `The machine has other work (a load of ${busy.toFixed(0)} on ${cores} cores): only the comparison of the engines holds.`,
    );
  }
}
