import type { ComponentType } from "react";
import type { TabContext } from "./contextRegistry.ts";

/** What belongs to a workspace and no list of the server knows, such as folders of this computer. */
export interface LocalItems {
  id: string;
  /** Draws a row for each; nothing where there are none. The place has a workspace. */
  Rows: ComponentType<{ place: TabContext & { spaceId: string } }>;
}

const sources: LocalItems[] = [];

/** Registers a source of such items, whose rows begin the workspace's list. Called in the room's `start.ts`. */
export function registerLocalItems(source: LocalItems): void {
  sources.push(source);
}

export const localItems = (): readonly LocalItems[] => sources;
