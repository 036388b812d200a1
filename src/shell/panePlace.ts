import { createContext } from "react";
import type { TabContext } from "./contextRegistry.ts";

/** Where the tab stands whose pane this is: what is opened or mentioned from there goes to the same place. */
export const PanePlace = createContext<TabContext | null>(null);
