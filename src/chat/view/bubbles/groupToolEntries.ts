import { isBlock } from "#protocol/agent/messages.ts";
import { classifySubagentToolInput } from "#protocol/agent/subagents.ts";
import { toolUseIn } from "../tools/serviceCalls.ts";
import type { ContentBlockEntry } from "#src/chat/runtime/types.ts";

/** An entry with the message that it stands in. */
export interface TurnEntry {
  entry: ContentBlockEntry;
  messageId: string;
}

export type TimelineGroup =
  | ({ kind: "entry" } & TurnEntry)
  /** The agent looked around: several steps in one line. */
  | { kind: "fold"; key: string; steps: readonly TurnEntry[] }
  /** Subagents to which work was handed out together. */
  | { kind: "subagents"; key: string; calls: readonly TurnEntry[] };

/** What a line that stands for several steps counts. */
export type FoldedKind = "readFiles" | "searched" | "diagnosed" | "webSearched" | "webFetched";

const FOLDED: Partial<Record<string, FoldedKind>> = {
  read_file: "readFiles",
  list_directory: "searched",
  glob_search: "searched",
  grep_search: "searched",
  semantic_search: "searched",
  web_search: "webSearched",
  web_page_fetch: "webFetched",
};

export const foldedKindOf = ({ block }: ContentBlockEntry): FoldedKind | undefined =>
  FOLDED[toolUseIn(block)?.name ?? ""];

/**
 * What the agent changed, ran or asked stands by itself; what it only looked at folds into one line, together with
 * its thoughts in between. Entries that show nothing are
 * left out.
 */
export function groupToolEntries(
  entries: readonly TurnEntry[],
  isQuiet: (entry: ContentBlockEntry) => boolean = isPassive,
): TimelineGroup[] {
  const items: TimelineGroup[] = [];
  let steps: TurnEntry[] = [];
  /** Thoughts that belong to the fold only when another step follows. */
  let thoughts: TurnEntry[] = [];
  const end = () => {
    const [first] = steps;
    if (steps.length > 1) items.push({ kind: "fold", key: first!.entry.block_id, steps });
    else if (first) items.push({ kind: "entry", ...first });
    items.push(...thoughts.map((thought) => ({ kind: "entry" as const, ...thought })));
    [steps, thoughts] = [[], []];
  };
  for (const item of entries) {
    if (isQuiet(item.entry)) continue;
    if (handsOut(item.entry)) {
      end();
      const last = items.at(-1);
      if (last?.kind === "subagents") items[items.length - 1] = { ...last, calls: [...last.calls, item] };
      else items.push({ kind: "subagents", key: item.entry.block_id, calls: [item] });
    } else if (foldedKindOf(item.entry)) {
      steps.push(...thoughts, item);
      thoughts = [];
    } else if (steps.length > 0 && item.entry.block.type === "thinking") thoughts.push(item);
    else {
      end();
      items.push({ kind: "entry", ...item });
    }
  }
  end();
  return items;
}

/** The last file that the agent has written to: what most people want to see of an answer. */
export const latestChange = (items: readonly TimelineGroup[]): TimelineGroup | undefined =>
  items.findLast(
    (item) =>
      item.kind === "entry" &&
      isBlock(item.entry.block, "tool_use") &&
      CHANGING.includes(item.entry.block.name),
  );

const CHANGING = ["edit_file", "write_file"];

/** A call that gives a subagent work; others only ask after one. */
function handsOut({ block }: ContentBlockEntry): boolean {
  if (!isBlock(block, "tool_use") || block.name !== "agent") return false;
  const kind = classifySubagentToolInput(block.input)?.kind;
  return kind !== "wait" && kind !== "check";
}

/** Shows nothing by itself: a tool's answer stands with its call. */
export function isPassive({ block, finalized }: ContentBlockEntry): boolean {
  if (isBlock(block, "text")) return !block.text.trim();
  if (isBlock(block, "thinking")) return finalized && !block.thinking.trim();
  return block.type.endsWith("tool_result");
}

/** Whether a block shows as one grey line; such lines stand close together. */
export const isStep = ({ block: { type } }: ContentBlockEntry) =>
  type.endsWith("thinking") || type.endsWith("tool_use");

/** What the agent did last, and whether it is done with it. */
export type TailActivity = "none" | "thinking" | "text" | "unsettledTool" | "settledTool" | "other";

export function resolveTailActivity(
  entries: readonly ContentBlockEntry[],
  isAnswered: (toolCallId: string) => boolean,
): TailActivity {
  const shown = entries.filter((entry) => !isPassive(entry));
  const last = shown.at(-1);
  if (!last) return "none";
  if (isBlock(last.block, "text")) return "text";
  if (last.block.type.endsWith("thinking")) return "thinking";
  if (!isCall(last)) return "other";
  // of several calls at once, any may end last
  const calls = shown.slice(shown.findLastIndex((entry) => !isCall(entry)) + 1);
  const isSettled = ({ block, finalized }: ContentBlockEntry) =>
    finalized && "id" in block && isAnswered(String(block.id));
  return calls.every(isSettled) ? "settledTool" : "unsettledTool";
}

const isCall = ({ block }: ContentBlockEntry) => block.type.endsWith("tool_use");
