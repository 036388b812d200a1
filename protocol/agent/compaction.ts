/** What stands beside a summary that takes the place of older messages, in its `metadata`. */
import type { TodoItem } from "./todo.ts";

export interface CondensedInto {
  /** The last message that the summary stands for. */
  compacted_up_to_message_id: string;
  /** Whether Norvane condensed by itself, or the person wanted it. */
  source: "auto" | "manual";
  /** What the person wanted the summary to keep above all. */
  focus?: string;
  stats: CompactionStats;
  lasting: Lasting;
}

/** The figures of a condensation. Tokens are estimated. */
export interface CompactionStats {
  messages_before: number;
  messages_after: number;
  tokens_before: number;
  tokens_after: number;
  tokens_freed: number;
}

/** What no summary may lose: it is found in the whole conversation, and not in a model's words. */
export interface Lasting {
  /** The latest request in what the summary stands for, word for word. */
  latest_request?: string;
  /** The first one and the newest, each with the plan and the places of files that came along, for models. */
  requests?: string[];
  open_tasks?: TodoItem[];
  /** The latest first. */
  changed_files?: string[];
  /** Commands and subagents that go on by themselves after the run. */
  at_work?: string[];
}
