/** How the page's database tells that there is no room, for the whole of a file or for the last part of it. */
const NO_ROOM = ["QuotaExceededError", "DataError", "UnknownError"];

export const isForRoom = (error: unknown): boolean => error instanceof DOMException && NO_ROOM.includes(error.name);
