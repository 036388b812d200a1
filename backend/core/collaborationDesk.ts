import type { Doc, Transaction } from "yjs";
import type { CollabCloseName, CollabKind } from "#protocol/collab.ts";
import type { Identity } from "./session.ts";

/** What somebody may do in a document, or why it stays closed to them. */
export type CollabRight = "write" | "read" | CollabCloseName;

/** Nothing for documents that aren't the area's: these are judged by the organisation in their name. */
export type CollabJudge = (who: Identity, documentName: string) => CollabRight | undefined;

/** Whose window sent an edit. */
export interface CollabEditor extends Identity {
  language: string;
  /** Reaches this window only, before it hears that its edit has arrived. */
  tell(message: { type: string; [field: string]: unknown }): void;
}

/** What an area does beside the documents of its kind. */
export interface CollabAttendant {
  /** Somebody opens it, and what was stored is in it. What is changed here is stored, too. */
  opened?(documentName: string, document: Doc): void;
  /**
   * Runs within the database transaction that stores the edit: if it fails, the edit isn't stored, its people are
   * told, and all is tried again. `who` is null where the backend itself changed something; then
   * `transaction.origin` is what it gave to `change`.
   */
  edited?(documentName: string, document: Doc, transaction: Transaction, who: CollabEditor | null): void;
  /** Edits have paused for 5 seconds, or gone on for a minute, or everybody has left. */
  stored?(documentName: string, document: Doc): void;
  /** Called when this person has left, or everybody, though they may just be coming back. */
  left?(documentName: string, userId?: string): void;
  /** An edit that comes next deletes what others have written, and its author never saw it. */
  losing?(documentName: string): void;
}

/** The documents of one kind for the backend itself, which asks nobody for the right. */
export interface SharedDocuments {
  /** Answers what `look` finds in the document as it is now, whether somebody has it open or not. */
  read<Result>(documentName: string, look: (document: Doc) => Result): Result;
  /** Everybody who has the document open sees all that `work` changes at once, and it is stored like their own edits. */
  change<Result>(documentName: string, work: (document: Doc) => Result, origin?: object): Promise<Result>;
  /** The resource was deleted for good, and this with it. Joins the transaction of its caller. */
  remove(documentName: string): void;
  /** Asks the judge at once about everybody who has it open, as when it was archived. */
  review(documentName: string): void;
  /** Closes it for everybody who has it open, and tells them why. Whether they may come back is the judge's matter. */
  close(documentName: string, reason: CollabCloseName): void;
  /** What those who have a document open tell each other about themselves: where they are, in what they write. */
  people(documentName: string): Readonly<Record<string, unknown>>[];
  /** Reaches the editors of everybody who has it open now, beside the document. */
  tell(documentName: string, message: { type: string; [field: string]: unknown }): void;
}

/**
 * Where the areas that own documents say who may edit them together, and work in them themselves. The judges are
 * asked at every opening and again every few seconds, so that what they answer holds for open documents too.
 */
export function createCollaborationDesk() {
  const judges = new Map<CollabKind, CollabJudge>();
  const attendants = new Map<CollabKind, CollabAttendant>();
  const documents = new Map<CollabKind, SharedDocuments>();
  return {
    judge(kind: CollabKind, judge: CollabJudge) {
      judges.set(kind, judge);
    },
    judgeOf: (kind: CollabKind) => judges.get(kind),

    /** Registers the one area that owns the documents of this kind. */
    attend(kind: CollabKind, attendant: CollabAttendant) {
      attendants.set(kind, attendant);
    },
    attendantOf: (kind: CollabKind) => attendants.get(kind),

    serve(kind: CollabKind, served: SharedDocuments) {
      documents.set(kind, served);
    },
    /** The open documents of a kind; there once the backend has started. */
    documents(kind: CollabKind): SharedDocuments {
      const served = documents.get(kind);
      if (!served) throw new Error(`documents of kind "${kind}" are not served yet`);
      return served;
    },
  };
}

export type CollaborationDesk = ReturnType<typeof createCollaborationDesk>;
