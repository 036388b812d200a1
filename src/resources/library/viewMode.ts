/*
 * Starts from the kept choice, where anything but "grid" counts as a list, and keeps every new
 * one.
 */
import { create } from "zustand";
import { keepChoice, readChoice } from "./keptChoice.ts";

export type ViewMode = "list" | "grid";

const KEY = "norvane:home:viewMode";

/** Whether libraries show rows or tiles. */
export const useViewModeStore = create<{ mode: ViewMode; choose(mode: ViewMode): void }>()((set) => ({
  mode: readChoice(KEY) === "grid" ? "grid" : "list",
  choose(mode) {
    set({ mode });
    keepChoice(KEY, mode);
  },
}));
