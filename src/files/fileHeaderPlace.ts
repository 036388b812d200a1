import { createContext } from "react";

/**
 * The place for what can be chosen for a file, in panes that say themselves which one it is, instead of a row above it.
 * Null until that place is drawn.
 */
export const FileHeaderPlace = createContext<HTMLElement | null | undefined>(undefined);
