/** Drawn beyond both edges, so that a fast scroll finds its rows there. */
export const DRAWN_BEYOND_PX = 800;
/** How near to the end the list counts as being there. */
export const END_PX = 24;
/** How soon after a press something that grows was opened by it. */
export const PRESS_MS = 100;
/** Room above a message that was searched for, so that one sees what came before. */
export const SHOWN_BELOW_PX = 72;
/** How long a message stays marked that was jumped to: as long as it takes to find it. */
export const HIGHLIGHT_MS = 2_000;
