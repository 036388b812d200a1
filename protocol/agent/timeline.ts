/** Back in time: what agents have changed in a conversation, and how all of it goes back in one step. */
import type { ResourceType } from "../api/resource.ts";
import type { UpdateWorkspaceRequest } from "../api/workspace.ts";
import type { CheckpointFileSummary } from "../host/checkpoint.ts";

/** The whole turn of the message goes, with all that follows; or only what follows it. */
export type RewindKeep = "before" | "upTo";

/** Why a file stays as it is: only what an agent left exactly so goes back. */
export type LeftReason =
  /** Somebody has worked on it since the agent, or has unsaved words in it. */
  | "changed_since"
  /** Somebody else has changed it between the agent's own changes. */
  | "changed_between"
  /** The file's earlier content is no longer kept, or was too large for that. */
  | "not_kept"
  /** The file's folder is no longer open to Norvane. */
  | "not_allowed"
  /** The person wanted the file to stay. */
  | "left_out"
  /** The agent has moved it, and where it was stands something else. */
  | "place_taken";

export interface RewindFile {
  /** The folder that the person opened, and in which the file lies. */
  folder: string;
  /** The file's whole path. */
  path: string;
  /** What happens to the file: it gets its earlier content, goes, or comes back. */
  change: "restored" | "removed" | "created";
  /** The path from which the file comes back, where the agent had moved it. */
  from?: string;
  /**
   * Whether the file changed while an agent's command ran, which names no files: the person may have saved it
   * themselves.
   */
  mayBeOwn?: boolean;
  /** Whether others have written in the file, too: what they wrote stays in it. */
  isPartly?: boolean;
  /** Why the file stays as it is, where it does. */
  reason?: LeftReason;
}

export interface LeftFile {
  path: string;
  reason: LeftReason;
}

export interface LeftRecord {
  title: string;
  reason: LeftReason;
  /** Whether only some of it stayed, which others have changed since. */
  is_partly?: true;
}

/** A document, table or deck that agents have changed. */
export interface RewindRecord {
  type: ResourceType;
  id: string;
  title: string;
  /** How many blocks, rows or slides go back in the record. */
  changes: number;
  /** Whether the agent has made the record: then it goes to the trash. */
  isRemoved?: boolean;
  /** Why the whole record stays as it is, where it does. */
  reason?: LeftReason;
  /** Whether some of it stays, which others have changed since. */
  isPartly?: true;
  /** What the record's kind tells besides, such as the numbers of rows. */
  details?: Record<string, unknown>;
}

export interface Rewind {
  id: string;
  at: string;
  target_message_id: string;
  keep: RewindKeep;
  messages_removed: number;
  reason: string;
  /** How many files went back. */
  restored: number;
  left: LeftFile[];
  /** How many documents, tables and decks went back. */
  records: number;
  /** The records that stayed as they are; once the rewind was undone, those that the undoing left so. */
  records_left: LeftRecord[];
  /** Whether only records went back: then an undo is possible at any time, as the conversation goes on. */
  is_of_records?: true;
  /** Kinds of records that could not be taken back. */
  failed: ResourceType[];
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
  left: LeftFile[];
  records_left?: LeftRecord[];
  failed: ResourceType[];
}

/** What a turn did to files, as its last message keeps it in `diff_summary`. */
export interface TurnSummary {
  /** How many files the turn has changed. */
  changed: number;
  insertions: number;
  deletions: number;
  /** `file` and `movedTo` are whole paths. One that `hasMoved` is counted at its new place, among the added ones. */
  files: (CheckpointFileSummary & { changes: number; hasMoved?: true; movedTo?: string })[];
  /** Whether some of the files were not kept, and can't go back. */
  is_incomplete?: boolean;
}

interface SessionAt {
  sessionId: string;
  organizationId: string;
}

/** The person's work in editors that isn't saved. */
export interface Unsaved {
  /** Paths of files. */
  unsaved?: string[];
  /** The texts of these files as the editors have them: one in which nothing meets the agent's lines holds up nobody. */
  unsavedTexts?: Record<string, string>;
}

type TimelineFailureCode =
  /** The server can't be reached, without which nothing can be taken back. */
  | "NO_CONNECTION"
  /** The conversation has changed since the preview: it has to be read anew. */
  | "PREVIEW_STALE"
  /** The agent, or what it started, could not be stopped. */
  | "STILL_RUNNING"
  /** An agent works in the conversation on another device. */
  | "RUNS_ELSEWHERE"
  /** The person has written since: what was taken back stays so. */
  | "REWIND_FINAL"
  | "MESSAGE_GONE"
  | (string & {});

export type TimelineAnswer<Data> =
  | ({ success: true } & Data)
  | { success: false; code: TimelineFailureCode; error: string };

export interface RewindPreview {
  revision: number;
  /** How many messages go. */
  messages: number;
  files: RewindFile[];
  records: RewindRecord[];
  /** Whether a fork began with some of what goes: there, words alone go back. */
  hasCopied?: boolean;
  /** Whether the device that has the files can't be reached: then they stay as they are. */
  isWithoutFiles?: boolean;
}

/** What can be taken back of an agent's work. All paths are whole ones. */
export interface TimelineOperations {
  previewRewind(
    request: SessionAt &
      Unsaved & {
        messageId: string;
        keep: RewindKeep;
      },
  ): Promise<TimelineAnswer<RewindPreview>>;
  /** One file of the preview: as it is, and as it would be. Null: no file, or no text. */
  readFileChange(
    request: SessionAt & { messageId: string; keep: RewindKeep; folder: string; path: string },
  ): Promise<TimelineAnswer<{ before: string | null; after: string | null }>>;
  rewindSession(
    request: SessionAt &
      Unsaved & {
        messageId: string;
        keep: RewindKeep;
        /** The revision of the preview that the person saw. */
        revision: number;
        /** What stays: paths, and ids of records. */
        leave: string[];
        /** Whether files go back, too; false: the conversation alone. */
        filesToo: boolean;
        reason: string;
      },
  ): Promise<TimelineAnswer<{ rewind: Rewind }>>;
  /**
   * Undoes a rewind, until the person's next message. Names what stays; `failed` are the kinds of records that did not
   * come again.
   */
  undoRewind(
    request: SessionAt & Unsaved & { rewindId: string },
  ): Promise<TimelineAnswer<{ left: LeftFile[]; recordsLeft: LeftRecord[]; failed: ResourceType[] }>>;
  /** Forks the whole conversation, or what comes up to the end of the message's turn. */
  forkLocalSession(request: {
    sessionId: string;
    organizationId: string;
    messageId?: string;
  }): Promise<TimelineAnswer<{ session: { id: string } }>>;
  /**
   * The workspace's folder was missing, and the person has found it: it works there from now on, and what agents did in
   * it goes back there. Neither when the server refuses.
   */
  followFolder(request: {
    organizationId: string;
    workspaceId: string;
    from: string;
    to: string;
    type: UpdateWorkspaceRequest["working_dir_type"];
  }): Promise<TimelineAnswer<object>>;
  /** What the turn of this message did to files, for the page of changes. */
  readTurnChanges(request: SessionAt & { messageId: string }): Promise<TurnFileChange[]>;
}

export interface TurnFileChange {
  path: string;
  /** The text before; null: there was no file. */
  before: string | null;
  after: string | null;
  /** Whether the file's contents are kept here; else only its name is known. */
  isHeld: boolean;
  /** Whether the contents are no texts, or too large to be compared: empty here. */
  isBinary?: true;
  /** The path where the file had been, unchanged. */
  from?: string;
}
