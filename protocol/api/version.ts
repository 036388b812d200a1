import { get, patch, post } from "./path.ts";
import type { ResourceType } from "./resource.ts";
import type { SlideProject } from "./slide.ts";

/** What documents and decks were before. Whoever may edit one sees it; drafts show to their author and managers. */
export const VERSION = {
  /** Newest first; the first page begins with all that are pinned. */
  LIST: get<VersionPage, VersionQuery>`/collab/v1/versions`,
  /** Keeps what stands in a resource now as a version, if it isn't kept yet. */
  KEEP: post<{ version: VersionRecord | null }, KeepVersionRequest>`/collab/v1/versions`,
  UPDATE: (versionId: string) =>
    patch<{ version: VersionRecord }, UpdateVersionRequest>`/collab/v1/versions/${versionId}`,
  /** An ordinary edit, which others see at once; answers the version that it makes. */
  RESTORE: (versionId: string) => post<{ version: VersionRecord }>`/collab/v1/versions/${versionId}/restore`,
  PREVIEW: (versionId: string) => get<VersionPreviewData>`/collab/v1/versions/${versionId}/preview`,
} as const;

export type VersionQuery = {
  resource_type: ResourceType;
  resource_id: string;
  /** Whether to list only versions with a name. */
  named?: boolean;
  cursor?: number | null;
};

export interface VersionPage {
  versions: VersionRecord[];
  total: number;
  next_cursor: number | null;
}

export interface KeepVersionRequest {
  resource_type: ResourceType;
  resource_id: string;
  name?: string;
}

export interface UpdateVersionRequest {
  /** The version's name; null takes it away. */
  name?: string | null;
  is_pinned?: boolean;
}

export interface VersionRecord {
  id: string;
  /** The version's number, which counts the versions of its resource. */
  number: number;
  name: string | null;
  is_pinned: boolean;
  /** Whether nobody has changed anything since the version. */
  is_current: boolean;
  /** Whether the version is what somebody wrote and nobody could merge. */
  is_draft: boolean;
  /**
   * Whether the version holds only the pieces that had no place any more: bringing it back adds them and replaces
   * nothing.
   */
  is_part: boolean;
  created_at: string;
  /** When the version goes; null where it stays. */
  expires_at: string | null;
  editor_type: "user" | "agent" | "system";
  editors: VersionEditor[];
  /** The agent's run that made the version; only for the person whose conversation that is. */
  agent_run_id: string | null;
  session_id: string | null;
  message_id: string | null;
  sub_tasks: VersionSubTask[];
}

export interface VersionEditor {
  /** A person's. */
  id: string | null;
  name: string;
}

/** What an agent had another one do, and the message in which it did. */
export interface VersionSubTask {
  session_id: string;
  message_id: string;
  label?: string;
}

/** The content of an earlier version: of a deck with its pages, of a document with its text. */
export interface VersionPreviewData extends Partial<SlideVersionPreviewData> {
  type: "doc" | "slide";
  preview_unavailable?: boolean;
  reason?: string;
  markdown?: string;
  /** The text of a version that has no Markdown. */
  plaintext_preview?: string;
  /** The Markdown of the version before this one. */
  previous_markdown?: string;
  /** Addresses of the pictures that the text calls "norvane-file://asset/ID". */
  assets?: Record<string, { url: string }>;
}

type SlideVersionPreviewData = Pick<
  SlideProject,
  "pages" | "page_count" | "canvas_width" | "canvas_height" | "preset" | "theme"
>;
