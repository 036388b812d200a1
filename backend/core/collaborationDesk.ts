import type { CollabCloseName, CollabKind } from "#protocol/collab.ts";
import type { Identity } from "./session.ts";

/** What somebody may do in a document, or why it stays closed to them. */
export type CollabRight = "write" | "read" | CollabCloseName;

export type CollabJudge = (who: Identity, documentName: string) => CollabRight;

/**
 * Where the areas that own documents say who may edit them together. They are asked at every opening and
 * again every few seconds, so that what they answer holds for open documents too.
 */
export function createCollaborationDesk() {
  const judges = new Map<CollabKind, CollabJudge>();
  return {
    judge(kind: CollabKind, judge: CollabJudge) {
      judges.set(kind, judge);
    },
    judgeOf: (kind: CollabKind) => judges.get(kind),
  };
}

export type CollaborationDesk = ReturnType<typeof createCollaborationDesk>;
