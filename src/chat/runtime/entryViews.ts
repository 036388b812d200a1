import type { ComponentType } from "react";
import type { ToolResultBlock } from "#protocol/agent/messages.ts";
import type { ContentBlockEntry } from "./types.ts";

export interface EntryViewProps {
  entry: ContentBlockEntry;
  sessionId: string;
  /** The message that holds the block. */
  messageId: string;
  /** Where links and files open. */
  tabScopeKey: string | null;
  /** A tool's answer, once it stands in the conversation. */
  result: ToolResultBlock | undefined;
  /** Whether the agent is at work on this very answer. */
  isLive: boolean;
  /** Whether the person looks at it now: at the answer's latest change, or the step that it stands at. */
  isInFocus: boolean;
  /** Whether something stands below the entry in the same answer. */
  isFollowed?: boolean;
}

const views = new Map<string, ComponentType<EntryViewProps>>();

/**
 * How a kind of block is drawn in an answer, by the block's `type`. A later registration takes the place of an
 * earlier one. A view is drawn again only when one of its props has changed; the objects in them are never changed
 * in place.
 */
export function registerEntryView(blockType: string, view: ComponentType<EntryViewProps>): void {
  views.set(blockType, view);
}

export const entryViewOf = (blockType: string): ComponentType<EntryViewProps> | undefined =>
  views.get(blockType);
