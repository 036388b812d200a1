import type { SharedTaskLiveProjection } from "../agent/sharedTask.ts";
import type { ChatSession, RunState } from "./chat.ts";
import { get, patch, post, remove } from "./path.ts";
import type { ResourceType } from "./resource.ts";

/** A colleague follows a task while it stays its owner's: one share for each task and colleague. */
export const SESSION_SHARE = {
  LIST: get<{ shares: SessionShareDetail[] }, SessionShareQuery>`/chat/session-shares`,
  /** Shares a session; the same pair again changes what the colleague may do, or brings the share back. */
  CREATE: post<SessionShareDetail, CreateSessionShareRequest>`/chat/session-shares`,
  /** Reads shares, up to `SHARE_LIMITS.read` at once, in any order. */
  READ: post<ReadObject<SessionShareDetail>[], { ids: string[] }>`/chat/session-shares/read`,
  SHARE: (shareId: string) => get<SessionShareDetail>`/chat/session-shares/${shareId}`,
  /** Changes a share; asked by the task's owner. */
  UPDATE: (shareId: string) =>
    patch<SessionShareDetail, UpdateSessionShareRequest>`/chat/session-shares/${shareId}`,
  /** The colleague sees nothing more of it from that moment on. Either of the two may end it. */
  END: (shareId: string) => remove<SessionShareDetail>`/chat/session-shares/${shareId}`,
  /** Joins a shared task; asked by the colleague, who has only the card until then. */
  JOIN: (shareId: string) => post<SessionShareDetail>`/chat/session-shares/${shareId}/join`,
  /** A task of the colleague's own, which begins as a copy of what they see. */
  FORK: (shareId: string) =>
    post<ChatSession, { workspace_id: string }>`/chat/session-shares/${shareId}/fork`,
  /** The colleague's own words, in their place: everybody sees the change, and so does the agent when it works next. */
  EDIT_MESSAGE: (shareId: string, messageId: string) =>
    patch<
      { message_id: string },
      { content: string; old_content: string }
    >`/chat/session-shares/${shareId}/messages/${messageId}`,
} as const;

/** What a shared task has made and used. */
export const SHARED_TASK = {
  RESOURCES: (sessionId: string) =>
    get<SharedResourcesPage, SharedResourcesQuery>`/chat/sessions/${sessionId}/shared-resources`,
  /** A file of the owner's computer, which must be on. */
  FILE: (sessionId: string) =>
    get<SharedFilePreview, { share_id: string; path: string }>`/chat/sessions/${sessionId}/shared-files`,
  /** What the task has made and this colleague can't open, as far as its owner may let them in. */
  CLOSED: (sessionId: string) =>
    get<{ resources: ClosedResource[] }, { user_id: string }>`/chat/sessions/${sessionId}/closed-resources`,
} as const;

/** A colleague goes on with a task, in one of their own. The old one stays. */
export const SESSION_CONTINUATION = {
  /** Refused with `FILE_TOO_LARGE` and an `OversizedFile` as its data, unless such files are to be left out. */
  CREATE: post<SessionContinuationDetail, CreateSessionContinuationRequest>`/chat/session-continuations`,
  /** The hand-overs of this task. */
  LIST: get<
    { continuations: SessionContinuationDetail[] },
    { session_id: string }
  >`/chat/session-continuations`,
  READ: post<ReadObject<SessionContinuationDetail>[], { ids: string[] }>`/chat/session-continuations/read`,
  /** A task that was handed over, with its materials. */
  CONTINUATION: (id: string) => get<SessionContinuationWithMaterials>`/chat/session-continuations/${id}`,
  /** Withdraws a hand-over; for whoever made it, until the colleague goes on with it. */
  WITHDRAW: (id: string) => remove<SessionContinuationDetail>`/chat/session-continuations/${id}`,
  /** The owner's device brings once more what didn't arrive. */
  RETRY: (id: string) => post<SessionContinuationDetail>`/chat/session-continuations/${id}/retry`,
  /**
   * Goes on with a task that was handed over; asked by the colleague. The files go into a new folder of this workspace.
   * Again, it answers the same task.
   */
  CONTINUE: (id: string) =>
    post<SessionContinuationDetail, { workspace_id: string }>`/chat/session-continuations/${id}/create`,
  /** The hand-over for cards of earlier versions. */
  HANDOFF: (id: string) => get<SessionContinuationWithMaterials>`/im/handoffs/${id}`,
} as const;

export const SHARE_LIMITS = {
  /** Most shares or continuations in one request. */
  read: 50,
  /** Most bytes of a file that is handed over, and of all of them. */
  file: 50 * 1024 * 1024,
  files: 500 * 1024 * 1024,
  /** Most bytes of a file that a colleague looks at. */
  preview: 20 * 1024 * 1024,
  /** Most resources that a colleague's message points to. */
  references: 10,
  /** Most characters of a colleague's message. */
  message: 8_000,
} as const;

export type ShareStatus = "pending" | "active" | "revoked";
export type ShareRole = "owner" | "recipient";

export type SharePhase = "awaitingJoin" | "activeView" | "activeCollaborate" | "stopped" | "ineligible";

/** A shared conversation as the person who asks for it sees it. */
export interface SessionShareDetail {
  id: string;
  /** The share's version, which rises with each change. */
  version: number;
  /** Rises whenever the colleague has lost a right: what they heard by then ends. */
  access_epoch: number;
  status: ShareStatus;
  phase: SharePhase;
  role: ShareRole;
  organization_id: string;
  session_id: string;
  /** The one to open: the same. */
  shared_session_id: string;
  effective_share_id: string;
  session_title: string;
  workspace_id: string | null;
  workspace_name: string;
  owner_user_id: string;
  owner_display_name: string;
  owner_avatar: string;
  grantee_user_id: string;
  grantee_display_name: string;
  grantee_avatar: string;
  /** Whether the colleague may make a copy; the next says whether they may speak to the agent. */
  can_fork: boolean;
  can_chat: boolean;
  /** Whether the owner's device is there, on which the agent answers. */
  is_reachable: boolean;
  /** The colleague's newest copy. */
  forked_session_id: string | null;
  /** The conversation where the share's card stands. */
  conversation_id: string;
  message_id: number;
  created_at: string;
  joined_at: string | null;
  revoked_at: string | null;
  actions: ShareActions;
  /** What the task does right now; null until the colleague has joined. */
  live: SharedTaskLiveProjection | null;
}

interface ShareActions {
  can_open: boolean;
  can_join: boolean;
  can_fork: boolean;
  can_end: boolean;
  /** Whether the share can begin anew after its end. */
  can_restore: boolean;
}

export type SessionShareQuery =
  /** The shares of one's own task. */
  | { session_id: string; conversation_id?: undefined; received?: undefined; organization_id?: undefined }
  /** The shares with cards in a conversation, of both people. */
  | { conversation_id: string; session_id?: undefined; received?: undefined; organization_id?: undefined }
  /** Tasks of others that this person has joined, or may join; without `received` those of their own that others have. */
  | { received?: true; organization_id: string; session_id?: undefined; conversation_id?: undefined };

export interface CreateSessionShareRequest {
  session_id: string;
  grantee_user_id: string;
  can_fork: boolean;
  can_chat: boolean;
  client_request_id: string;
  card_contract?: string;
  access_mode?: string;
  conversation_id?: string;
  restore_share_id?: string;
}

export interface UpdateSessionShareRequest {
  can_fork?: boolean;
  can_chat?: boolean;
  /** Set to bring back a share that has ended. */
  status?: "active";
}

/** One of several things that were asked for; `detail` is missing where this person may not read it. */
export interface ReadObject<Detail> {
  object_id: string;
  ok: boolean;
  detail?: Detail;
}

export interface SharedResourcesQuery {
  share_id: string;
  /** How many things to answer, 50 at most. */
  limit?: number | undefined;
  cursor?: string | undefined;
  q?: string | undefined;
}

export interface ClosedResource {
  type: ResourceType;
  id: string;
  title: string;
}

export interface SharedResourcesPage {
  items: SharedResource[];
  next_cursor?: string | null;
  revoked: boolean;
}

export interface SharedResource {
  /** The thing's id, unique in its task. */
  id: string;
  kind: "local_file" | "file" | "document" | "table" | "link";
  title: string;
  /** The address that opens the thing; of a local file its path. */
  href: string;
  mime_type: string;
  file_size: number;
  resource_space_id: string;
  organization_id: string;
  source_created_at: string;
  capabilities: { preview: boolean; edit: boolean; reference: boolean };
}

export interface SharedFilePreview {
  filename: string;
  size_bytes: number;
  preview_kind: "text" | "image" | "pdf" | "video" | "audio" | "other";
  transport:
    | { mode: "inline"; data: SharedFileData }
    /** The address runs out within two hours. */
    | { mode: "signed_url"; url: string };
}

type SharedFileData =
  | { kind: "text"; content: string; truncated: boolean }
  | { kind: "image"; content: string; mime: string };

export interface CreateSessionContinuationRequest {
  source_session_id: string;
  recipient_user_id: string;
  client_request_id: string;
  conversation_id?: string;
  /** Whether to hand over what was said so far; so without it. */
  include_context?: boolean;
  /** Whether to go without files above `SHARE_LIMITS.file`. */
  skip_oversized_files?: boolean;
  transfer_protocol: 2;
}

/** Why a hand-over was refused. */
export interface OversizedFile {
  filename: string;
  size_bytes: number;
  limit_bytes: number;
}

export interface SessionContinuationDetail {
  id: string;
  version: number;
  organization_id: string;
  role: ShareRole;
  status: "open" | "withdrawn";
  session_title: string;
  /** The session that was handed over; only for its owner. */
  source_session_id: string | null;
  owner_user_id: string;
  owner_display_name: string;
  recipient_user_id: string;
  recipient_display_name: string;
  conversation_id: string;
  message_id: number;
  created_at: string;
  eligibility: { can_create: boolean };
  creation_status: "pending" | "created" | "failed";
  /** The colleague's new task, which only they see. */
  created_session_id: string | null;
  /** "paused": the device that has the files, or shall get them, is away. */
  transfer: {
    status: TransferStatus;
    /** Why the transfer has stopped: a code of `common:apiErrors`. */
    failure: string | null;
    /** How many files have arrived. */
    done: number;
    total: number;
  };
  delivery_status: "confirmed";
  context_status: "complete" | "truncated" | "empty";
  resource_status: "complete" | "partial" | "unavailable";
  /** Files that stayed behind because they were too large, or had changed. */
  left_files: { filename: string; size_bytes: number }[];
}

type TransferStatus = "preparing" | "ready" | "failed" | "paused" | "restoring";

export interface SessionContinuationWithMaterials extends SessionContinuationDetail {
  /** The conversation first. */
  references: HandoffReference[];
}

export interface HandoffReference {
  ref_type: "chat_session" | "im_message" | "document" | "table" | "slide" | "file";
  accessible: boolean;
  denied_reason?: "revoked" | "deleted" | "access_denied" | "error";
  title: string;
  summary?: string;
  resource_id: string;
  source_link: {
    message_id: number | null;
    conversation_id?: string;
    space_id: string;
    organization_id: string;
  };
  frozen_snapshot?: FrozenTranscript;
}

/** A conversation with an agent as it stood at a moment, without thoughts and without what its steps did. */
export interface FrozenTranscript {
  title: string;
  turns: FrozenTurn[];
  /** Whether this is only the conversation's newest part. */
  truncated: boolean;
}

export interface FrozenTurn {
  role: "user" | "assistant";
  /** What the person or the agent is called. */
  author: string;
  text: string;
  created_at: string;
  tools: { label: string }[];
  attachments: (string | { file_id?: string; filename: string; size: number })[];
}

export interface SessionShareEvents {
  /** Told to both people when a share has changed: whoever shows it reads it anew, at this version at least. */
  "session.collaboration.changed": {
    object_id: string;
    version: number;
    access_epoch: number;
    session_id: string;
    conversation_id: string;
  };
  "session.continuation.changed": { object_id: string; version: number; conversation_id: string };
  /** Told to the cards that follow a running task: an event for `applySharedTaskLiveEvent`. */
  "session.collaboration.live": {
    collaboration_id: string;
    event: { type: string; payload: Record<string, unknown> };
  };
  /** Tells the colleague's windows that the task they show has changed. */
  "session.guest.changed": { session_id: string; run_state: RunState | null; revision: number };
  /** Somebody has changed their words in this message, which may stand far above the newest ones. */
  "session.guest.edited": { session_id: string; message_id: string };
}

/** The beginning of the topic by which a card follows a running task: "session.collaboration.<share>.<epoch>". */
export const COLLABORATION_TOPIC_PREFIX = "session.collaboration";
/** The beginning of the topic by which a colleague hears what the agent says; behind it stands the share's id. */
export const GUEST_TOPIC_PREFIX = "session.guest";

export const collaborationTopic = ({
  id,
  access_epoch,
}: Pick<SessionShareDetail, "id" | "access_epoch">): string =>
  `${COLLABORATION_TOPIC_PREFIX}.${id}.${access_epoch}`;
