import { create } from "zustand";

/** How many media the page itself waits for. Unlike the results of long tasks they are lost with it, though paid for. */
export const useAwaitedAnswers = create(() => ({ count: 0 }));

const add = (change: number) => useAwaitedAnswers.setState(({ count }) => ({ count: count + change }));

/** Counts the answer as awaited until it is there and kept. */
export async function awaitAnswer<T>(ask: () => Promise<T>): Promise<T> {
  add(1);
  try {
    return await ask();
  } finally {
    add(-1);
  }
}
