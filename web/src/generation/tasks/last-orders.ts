import { create } from "zustand";

/** The user has quit. Only the answers to orders under way are waited for: what is ordered now would be lost. */
export const useLastOrders = create(() => ({ areOver: false }));
