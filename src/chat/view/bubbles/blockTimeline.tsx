import { createElement, memo, useMemo } from "react";
import { isBlock, type ToolResultBlock } from "#protocol/agent/messages.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { entryViewOf, type EntryViewProps } from "../entryViews.ts";
import "./plainViews.tsx";

export interface BlockTimelineProps {
  messages: readonly ChatMessage[];
  /** Of each message. */
  blocks: readonly (readonly ContentBlockEntry[])[];
  sessionId: string;
  tabScopeKey: string | null;
  isLive: boolean;
}

export function BlockTimeline({ messages, blocks, ...rest }: BlockTimelineProps) {
  const results = useMemo(() => resultsById(blocks.flat()), [blocks]);
  return blocks.map((entries, place) =>
    entries.map((entry) => (
      <EntryView
        key={entry.block_id}
        entry={entry}
        messageId={messages[place]!.id}
        result={"id" in entry.block ? results.get(String(entry.block.id)) : undefined}
        {...rest}
      />
    )),
  );
}

const EntryView = memo(function EntryView(props: EntryViewProps) {
  const View = entryViewOf(props.entry.block.type);
  return View && createElement(View, props);
});

function resultsById(entries: readonly ContentBlockEntry[]): Map<string, ToolResultBlock> {
  const results = new Map<string, ToolResultBlock>();
  for (const { block } of entries) if (isBlock(block, "tool_result")) results.set(block.tool_use_id, block);
  return results;
}
