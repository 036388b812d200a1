/*
 * Turns the blocks of a turn's messages into one column of rows. The blocks are flattened with
 * their message ids and grouped into single entries, folds of steps and sets of subagent calls;
 * each kind is then drawn by its own component. A tool's result is not a row of its own: it is
 * looked up by the call's id and passed along with the call. The same lookup decides whether a
 * step is done, failed, stopped or still under way.
 */
import { createElement, memo, useMemo } from "react";
import type { ToolResultBlock } from "#protocol/agent/messages.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { cx } from "#src/ui/className.ts";
import { entryViewOf, type EntryViewProps } from "#src/chat/runtime/entryViews.ts";
import { UnsupportedBlockNotice } from "../results/richContentBlock.tsx";
import { SubagentDispatchGroup } from "../subagents/subagentDispatchGroup.tsx";
import { isQuietTodo } from "../tools/todoCard.tsx";
import { toolResultIn } from "../tools/serviceCalls.ts";
import "../tools/toolStepCard.tsx";
import { isStopped } from "../tools/useToolCall.ts";
import {
  groupToolEntries,
  isPassive,
  isStep,
  latestChange,
  type TimelineGroup,
  type TurnEntry,
} from "./groupToolEntries.ts";
import "./plainViews.tsx";
import { ToolGroupCollapsible, type StepOutcome } from "./toolGroupCollapsible.tsx";

export interface BlockTimelineProps {
  messages: readonly ChatMessage[];
  /** The blocks of each message. */
  blocks: readonly (readonly ContentBlockEntry[])[];
  /**
   * Keyed by the id of the tool call that a result answers.
   */
  results: ReadonlyMap<string, ToolResultBlock>;
  sessionId: string;
  tabScopeKey: string | null;
  isLive: boolean;
}

/** What an agent did and said, in its order. */
export function BlockTimeline({ messages, blocks, results, ...rest }: BlockTimelineProps) {
  const items = useMemo(() => {
    // Lists and messages are matched by position, so both must have the same length and order:
    // entries in blocks[1] get the id of messages[1]. A list without its message would throw.
    const entries = blocks.flatMap((own, place) =>
      own.map((entry) => ({ entry, messageId: messages[place]!.id })),
    );
    // This filter takes the place of the default one, so isPassive has to be repeated in it. It
    // looks at results, too, which is why they are among the dependencies.
    return groupToolEntries(
      entries,
      (entry) => isPassive(entry) || isQuietTodo(entry.block, resultOf(results, entry)),
    );
  }, [blocks, messages, results]);
  // Items are compared by identity below. In a turn that isn't live the second member is false,
  // which matches no item; while live, the last change and the last item can both be in focus.
  const inFocus = [latestChange(items), rest.isLive && items.at(-1)];
  // Steps inside a fold are drawn with the two defaults, so they are neither in focus nor
  // followed, wherever the fold stands.
  const draw = ({ entry, messageId }: TurnEntry, isInFocus = false, isFollowed = false) => (
    <TimelineEntryView
      key={entry.block_id}
      entry={entry}
      messageId={messageId}
      result={resultOf(results, entry)}
      isInFocus={isInFocus}
      isFollowed={isFollowed}
      {...rest}
    />
  );
  return (
    <div data-testid="block-timeline" className="flex flex-col empty:hidden">
      {items.map((item, place) => (
        <div
          key={keyOf(item)}
          data-testid={item.kind === "entry" ? `block-${item.entry.block.type}` : `block-${NAMES[item.kind]}`}
          data-message-id={firstOf(item).messageId}
          data-words={item.kind === "entry" && item.entry.block.type === "text" ? item.messageId : undefined}
          // steps stand close together, words have room around them
          className={cx(
            "min-w-0 empty:hidden",
            place > 0 && !(isLine(item) && isLine(items[place - 1]!)) && "mt-2",
          )}
        >
          {item.kind === "entry" ? (
            draw(item, inFocus.includes(item), place < items.length - 1)
          ) : item.kind === "subagents" ? (
            <SubagentDispatchGroup id={item.key} calls={item.calls} results={results} {...rest} />
          ) : (
            <ToolGroupCollapsible
              id={item.key}
              sessionId={rest.sessionId}
              steps={item.steps}
              outcomeOf={({ entry }) => outcomeOf(resultOf(results, entry), rest.isLive)}
              isRunning={
                rest.isLive && place === items.length - 1 && !resultOf(results, item.steps.at(-1)!.entry)
              }
            >
              {() => item.steps.map((step) => draw(step))}
            </ToolGroupCollapsible>
          )}
        </div>
      ))}
    </div>
  );
}

/**
 * Blocks without an id have no result. The id is made a string because the map's keys are strings.
 */
const resultOf = (results: BlockTimelineProps["results"], { block }: ContentBlockEntry) =>
  "id" in block ? results.get(String(block.id)) : undefined;

/**
 * A missing result means different things: the call still runs in a live turn, but was cut off in
 * one that has ended. An error result is split again, so that a stopped call isn't counted as
 * failed.
 */
function outcomeOf(result: ToolResultBlock | undefined, isLive: boolean): StepOutcome {
  if (!result) return isLive ? "underWay" : "stopped";
  if (!result.is_error) return "done";
  return isStopped(result) ? "stopped" : "failed";
}

const NAMES = { fold: "steps", subagents: "subagents" } as const;

/**
 * Groups are never empty: a fold is made from at least two steps and a subagent group starts with
 * one call.
 */
function firstOf(item: TimelineGroup): TurnEntry {
  if (item.kind === "entry") return item;
  return (item.kind === "fold" ? item.steps : item.calls)[0]!;
}

/**
 * A group's key is the block id of its first member, so it stays the same when members are added
 * at the end. The kind in front sets it apart: a lone step "b1" becomes "fold:b1" once a second
 * joins, and is mounted anew.
 */
const keyOf = (item: TimelineGroup) =>
  item.kind === "entry" ? item.entry.block_id : `${item.kind}:${item.key}`;
/**
 * Only two lines in a row go without the gap. A fold after a single step stands close to it; a
 * fold after a text gets the margin.
 */
const isLine = (item: TimelineGroup) => item.kind !== "entry" || isStep(item.entry);

/** An entry of the timeline. Only what has changed is drawn again while an answer comes in. */
const TimelineEntryView = memo(function TimelineEntryView(props: EntryViewProps) {
  // memo compares props by identity, so an entry is skipped only if its entry and result objects
  // are the same as before. Block types without a registered view get the notice.
  return createElement(entryViewOf(props.entry.block.type) ?? UnsupportedBlockNotice, props);
});

/**
 * Goes through all messages at once, since a result may stand in a later message than its call. If
 * two results name the same call, the later one wins.
 */
export function resultsById(blocks: readonly (readonly ContentBlockEntry[])[]): Map<string, ToolResultBlock> {
  const results = new Map<string, ToolResultBlock>();
  for (const { block } of blocks.flat()) {
    const result = toolResultIn(block);
    if (result) results.set(result.tool_use_id, result);
  }
  return results;
}
