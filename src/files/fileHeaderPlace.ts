import { createContext } from "react";

/**
 * For panes that say themselves which file it is: what can be chosen for it stands there, in place of a row above the
 * file. Null until that place is drawn.
 */
export const FileHeaderPlace = createContext<HTMLElement | null | undefined>(undefined);
