import { get, patch, post, remove } from "./path.ts";

/** What an agent has noted of its work with one person. Nobody else sees it. */
export const MEMORY = {
  PREFERENCES: get<MemoryPreferences, { organization_id: string }>`/memory/preferences`,
  UPDATE_PREFERENCES: patch<MemoryPreferences, MemoryPreferences>`/memory/preferences`,
  LIST: (agentId: string) => get<MemoryPage, MemoryQuery>`/memory/agents/${agentId}/memories`,
  CORRECT: (memoryId: string) => patch<MemoryRecord, { content: string }>`/memory/memories/${memoryId}`,
  FORGET: (memoryId: string) => remove`/memory/memories/${memoryId}`,
  /** Forgets all that this agent knows of the person, the portrait too. */
  FORGET_ALL: (agentId: string) => remove`/memory/agents/${agentId}/memories`,
  USEFUL: (memoryId: string) => post<{ importance: number }>`/memory/memories/${memoryId}/useful`,
  EXPORT: (agentId: string) => get<{ memories: MemoryRecord[] }>`/memory/agents/${agentId}/export`,
  PORTRAIT: (agentId: string) => get<Portrait>`/memory/agents/${agentId}/portrait`,
  HINT: (agentId: string) =>
    post<
      Portrait & { distill_dispatched: boolean; soft_warning?: string },
      { text: string }
    >`/memory/agents/${agentId}/portrait/hints`,
  DISTILL: (agentId: string) =>
    post<Portrait & { accepted: boolean; message?: string }>`/memory/agents/${agentId}/portrait/distill`,
  /** What an agent recalls; this and the next are for the host's own requests alone. */
  RECALL: post<{ text: string }, RecallRequest>`/memory/recall`,
  WRITE: (agentId: string) => post<MemoryRecord, WriteMemoryRequest>`/memory/agents/${agentId}/memories`,
} as const;

/** Told to the person whose agent has changed its notes. */
export const MEMORY_EVENT = { CHANGED: "agent_memory_changed" } as const;

export interface MemoryChangedPayload {
  organization_id: string;
  agent_id: string;
}

export interface MemoryPreferences {
  organization_id: string;
  is_enabled: boolean;
}

/** How many characters a person may write into one note. */
export const MEMORY_LENGTH = 1_000;

export const MEMORY_TYPES = ["about_you", "insight", "task_summary", "diary"] as const;
export type MemoryType = (typeof MEMORY_TYPES)[number];

export interface MemoryRecord {
  id: string;
  memory_type: MemoryType;
  content: string;
  /** How much the note matters, from 0 to 5. */
  importance: number;
  /** "emotion:<name>" is that of an entry in the diary. */
  tags: string[];
  /** The session in which the person said it. */
  session_id: string | null;
  message_id: string | null;
  created_at: string;
  updated_at: string;
}

export type MemoryQuery = {
  type?: MemoryType;
  /** Words to find them by, the closest first; else the newest stand first. */
  q?: string;
  cursor?: string;
  limit?: number;
};

export interface MemoryPage {
  items: MemoryRecord[];
  next_cursor: string | null;
}

/** Why no portrait of the person could be written. */
export type PortraitFailure = "model_unavailable" | "llm_call_failed" | "empty_output" | "incomplete_output";

export const HINT_LENGTH = { advised: 100, most: 500 } as const;

export interface Portrait {
  content_md: string;
  last_distilled_at: string | null;
  last_distill_status: "idle" | "pending" | "failed";
  last_distill_failure: PortraitFailure | null;
  version: number;
  updated_at: string;
}

export interface RecallRequest {
  agent_id: string;
  session_id: string;
  /** The person's message, with which the notes go to the model. */
  message_id: string;
  text: string;
}

export interface WriteMemoryRequest {
  title: string;
  content: string;
  session_id: string;
}
