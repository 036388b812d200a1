import { createContext } from "react";

/** Whether anybody sees the document, and works in it. */
export const PaneState = createContext({ isVisible: true, isPaneActive: true });

/** Whether the person may write now. Blocks hear of a change only by this. */
export const CanEdit = createContext(false);
