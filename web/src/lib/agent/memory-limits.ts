/** How many characters of each memory a new conversation is told. */
export const MEMORY_BUDGETS = { user: 2000, project: 3000 };
/** More is never kept. */
export const MEMORY_LIMIT = 8000;
