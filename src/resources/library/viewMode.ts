import { create } from "zustand";

export type ViewMode = "list" | "grid";

const KEY = "norvane:home:viewMode";

/** Rows or tiles, the same in all libraries and after the next start. */
export const useViewModeStore = create<{ mode: ViewMode; choose(mode: ViewMode): void }>()((set) => ({
  mode: read(),
  choose(mode) {
    set({ mode });
    try {
      localStorage.setItem(KEY, mode);
    } catch {
      // a full storage only means that the next start shows rows
    }
  },
}));

function read(): ViewMode {
  try {
    return localStorage.getItem(KEY) === "grid" ? "grid" : "list";
  } catch {
    return "list";
  }
}
