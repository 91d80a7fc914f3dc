import { type ClassValue, clsx } from "clsx";
import { twMerge } from "tailwind-merge";

/** Joins class names; of two that set the same thing the later one wins, so that callers can override. */
export const cn = (...classes: ClassValue[]) => twMerge(clsx(classes));
