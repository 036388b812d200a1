import { create } from "zustand";
import type { SessionContinuationDetail, SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { type ById, raised } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** What was read last of a share or a hand-over. It stays while it is read anew, and after a failure. */
export interface ShareEntry<Detail> {
  detail: Detail | null;
  loadState: "idle" | "loading" | "loaded" | "error";
  /** Whether this person may not see the share. */
  accessDenied: boolean;
}

export type SessionShareEntry = ShareEntry<SessionShareDetail>;
export type SessionContinuationEntry = ShareEntry<SessionContinuationDetail>;

interface SessionShareState {
  sessionShares: ById<SessionShareEntry>;
  sessionContinuations: ById<SessionContinuationEntry>;
  /**
   * The version of the shares of each conversation: rises when one with its card there has changed, so that lists are
   * read anew.
   */
  sessionShareListVersions: ById<number>;

  noteSessionShare(detail: SessionShareDetail): void;
  setSessionContinuation(detail: SessionContinuationDetail): void;
  denySessionShareAccess(shareId: string): void;
  bumpSessionShareListVersion(conversationId: string): void;
}

const UNKNOWN: ShareEntry<never> = { detail: null, loadState: "idle", accessDenied: false };

export const useSessionShareStore = create<SessionShareState>()((set) => ({
  sessionShares: {},
  sessionContinuations: {},
  sessionShareListVersions: {},

  noteSessionShare: (detail) =>
    set(({ sessionShares }) => ({ sessionShares: withDetail(sessionShares, detail) })),
  setSessionContinuation: (detail) =>
    set(({ sessionContinuations }) => ({ sessionContinuations: withDetail(sessionContinuations, detail) })),
  denySessionShareAccess: (shareId) =>
    set(({ sessionShares }) => ({
      sessionShares: withEntry(sessionShares, shareId, { accessDenied: true }),
    })),
  bumpSessionShareListVersion: (conversationId) =>
    set(({ sessionShareListVersions: versions }) => ({
      sessionShareListVersions: raised(versions, conversationId),
    })),
}));

registerStoreReset("session-shares", useSessionShareStore);

export const withEntry = <Detail>(
  entries: ById<ShareEntry<Detail>>,
  id: string,
  change: Partial<ShareEntry<Detail>>,
): ById<ShareEntry<Detail>> => ({ ...entries, [id]: { ...(entries[id] ?? UNKNOWN), ...change } });

/** Answers arrive in any order: an older one changes nothing but that it is there. */
function withDetail<Detail extends { id: string; version: number }>(
  entries: ById<ShareEntry<Detail>>,
  detail: Detail,
): ById<ShareEntry<Detail>> {
  const held = entries[detail.id]?.detail;
  const newest = held && held.version > detail.version ? held : detail;
  return withEntry(entries, detail.id, { detail: newest, loadState: "loaded", accessDenied: false });
}
