/** What the show looks like, and how long it takes for what. */
export const SHOW_COLORS = {
  backdrop: "#000",
  foreground: "#fff",
  /** Colours of what lies over the page: its end, buttons, hints. */
  overlay: {
    bright: "rgba(255,255,255,0.6)",
    faint: "rgba(255,255,255,0.15)",
    dark: "rgba(0, 0, 0, 0.72)",
  },
} as const;

/** How long the show takes from one page to the next. */
export const PAGE_CHANGE_MS = 600;
export const PAGE_CHANGE_EASING = "cubic-bezier(0.4, 0, 0.2, 1)";

/** How long nobody moves the pointer before the buttons leave. */
export const CONTROLS_LEAVE_MS = 3_000;
export const HINT_LEAVES_MS = 3_500;
