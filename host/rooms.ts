/** What a room gives back: beside its end stands what it lends to others. */
export interface Room {
  stop(): void | Promise<void>;
}

/** The rooms of the host that have started. */
export function createRooms() {
  const rooms: Room[] = [];
  return {
    /** Keeps a room for its end, and hands on what it lends. */
    async open<R extends Room>(starting: Promise<R>): Promise<R> {
      const room = await starting;
      rooms.push(room);
      return room;
    },
    /** The last first: a room may use those that were there before it. One that fails doesn't keep the others. */
    async stop(): Promise<void> {
      for (let room = rooms.pop(); room; room = rooms.pop()) {
        try {
          await room.stop();
        } catch (failure) {
          console.error("[host] a room didn't stop:", failure);
        }
      }
    },
  };
}
