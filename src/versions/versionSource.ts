import type { ComponentType } from "react";
import type { UpdateVersionRequest, VersionRecord } from "#protocol/api/version.ts";

export interface VersionPreviewProps {
  versionId: string;
  /** The version; missing while it loads. */
  version?: VersionRecord | undefined;
}

export interface TitledVersion extends VersionRecord {
  /** What was done, in place of a number. */
  title?: string;
}

/**
 * Where a panel has its versions from: documents and decks share one, tables bring theirs. What is missing can't be
 * done there.
 */
export interface VersionSource {
  /** The resource's key: the same for the same one. */
  key: string;
  /** Keeps what stands there now, before the list is read: it shall be in it. */
  keep?(): Promise<unknown>;
  list(query: { named: boolean; cursor: VersionCursor }): Promise<{
    versions: TitledVersion[];
    total: number;
    next_cursor: VersionCursor;
  }>;
  update?(versionId: string, changes: UpdateVersionRequest): Promise<unknown>;
  /** Brings a version back, and answers the one that stands there then. */
  restore?(versionId: string): Promise<{ id: string } | undefined>;
  /** Draws a version, and says itself which one it shows. */
  Preview: ComponentType<VersionPreviewProps>;
}

/** From where a page of versions goes on; null for the first. */
export type VersionCursor = number | string | null;
