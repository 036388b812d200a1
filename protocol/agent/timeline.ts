/** Back in time: what agents have changed in a conversation, and how all of it goes back in one step. */

/** The message itself goes, too, or everything after the end of its turn. */
export type RewindKeep = "before" | "upTo";

/** Why a file stays as it is: only what an agent left exactly so goes back. */
export type LeftReason = "changed_since" | "changed_between" | "not_kept" | "not_allowed";

export interface RewindFile {
  folder: string;
  path: string;
  /** What happens to it. */
  change: "restored" | "removed" | "created";
  /** It stays. */
  reason?: LeftReason;
}

/** Documents, tables and decks that agents have changed. */
export interface RewindRecord {
  type: string;
  id: string;
  title: string;
  changes: number;
  reason?: LeftReason;
}

export interface Rewind {
  id: string;
  at: string;
  target_message_id: string;
  keep: RewindKeep;
  messages_removed: number;
  reason: string;
  /** Number of files. */
  restored: number;
  left: { path: string; reason: LeftReason }[];
  /** Areas of records that could not be taken back. */
  failed: string[];
  undone_at: string | null;
}

/** What a conversation says of the rewind in force. */
export interface RollbackState {
  rewind_id: string;
  target_message_id: string;
  revert_active: boolean;
  can_unrevert: boolean;
  updated_at: string;
  last_rollback_reason: string | null;
  left: Rewind["left"];
  failed: string[];
}

interface SessionAt {
  sessionId: string;
  organizationId: string;
}

export type TimelineAnswer<Data> =
  | ({ success: true } & Data)
  | { success: false; code: string; error: string };

export interface TimelineOperations {
  previewRewind(
    request: SessionAt & {
      messageId: string;
      keep: RewindKeep;
      /** Files with unsaved work in an editor. */
      unsaved?: string[];
    },
  ): Promise<
    TimelineAnswer<{ revision: number; messages: number; files: RewindFile[]; records: RewindRecord[] }>
  >;
  readFileChange(
    request: SessionAt & { messageId: string; keep: RewindKeep; folder: string; path: string },
  ): Promise<TimelineAnswer<{ before: string | null; after: string | null }>>;
  rewindSession(
    request: SessionAt & {
      messageId: string;
      keep: RewindKeep;
      revision: number;
      /** Paths, and records as "type:id". */
      leave: string[];
      /** False: the conversation alone. */
      filesToo: boolean;
      reason: string;
      unsaved?: string[];
    },
  ): Promise<TimelineAnswer<{ rewind: Rewind }>>;
  /** Until the person's next message. */
  undoRewind(request: SessionAt & { rewindId: string }): Promise<TimelineAnswer<{ left: Rewind["left"] }>>;
  forkLocalSession(request: {
    sourceSessionId: string;
    organizationId: string;
    messageId?: string;
  }): Promise<TimelineAnswer<{ session: { id: string } }>>;
  /** What a turn did to files, for the page of changes. */
  readTurnChanges(request: SessionAt & { messageId: string }): Promise<TurnFileChange[]>;
}

export interface TurnFileChange {
  path: string;
  /** Null: there was no file. */
  before: string | null;
  after: string | null;
  /** Its contents are kept here; else only its name is known. */
  isHeld: boolean;
}
