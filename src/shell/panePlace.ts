import { createContext } from "react";
import type { TabContext } from "./contextRegistry.ts";

/** The place of the tab to which a pane belongs: what is opened or mentioned from there goes to the same place. */
export const PanePlace = createContext<TabContext | null>(null);
