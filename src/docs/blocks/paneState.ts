import { createContext } from "react";

/** Whether anybody sees the document, and works in it. */
export const PaneState = createContext({ isVisible: true, isPaneActive: true });
