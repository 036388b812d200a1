/** How wide the parts of the window may get, in pixels; whatever is stored is brought between them. */
export const LayoutConstraints = {
  sidebar: { minWidth: 180, maxWidth: 400, defaultWidth: 256 },
  settingsSidebar: { minWidth: 240, maxWidth: 360, defaultWidth: 280 },
  /** The conversation's widths, where it stands to the right of the tabs. */
  chatSidePanel: { minWidth: 435, maxWidth: 800, defaultWidth: 685 },
  /** The tabs, where they stand to the right of the conversation. */
  canvasSidePanel: { minWidth: 360, defaultWidth: 560 },
  /** The same with an editor that needs width: at first all that the conversation leaves. */
  wideCanvasSidePanel: { minWidth: 360, defaultWidth: 10_000 },
} as const;

/**
 * How long saving may take when somebody leaves: they can't choose anything else meanwhile. By then it counts as not
 * saved.
 */
export const SAVE_LIMIT_MS = 30_000;

/** A window that may close has done so by then. */
export const EXIT_LIMIT_MS = 2_000;
