import { type Document, isTransactionOrigin } from "@hocuspocus/server";
import { type Transaction, encodeStateAsUpdate } from "yjs";
import type { CollabAttendant, CollabEditor } from "../core/collaborationDesk.ts";
import { COMPACT_AFTER_EDITS, DOCUMENT_BYTES } from "./limits.ts";
import type { DocumentStorage } from "./storage.ts";
import { deletesUnseen } from "./unseen.ts";
import { tell, type Visit } from "./visits.ts";

interface Reports {
  /** The newest edits exist in memory only. */
  onBehind(document: Document): void;
  onCaughtUp(document: Document): void;
  onTooLarge(document: Document): void;
}

/** What is known of an open document. */
interface Kept {
  size: number;
  /** How many edits were stored since the document's last whole state. */
  edits: number;
  /** Edits of which the document's area has not yet heard: more than one only while it is behind. */
  unheard: Transaction[];
  /** Whether edits could not be stored. Only storing all of it makes up for them. */
  isBehind: boolean;
  /** Whether the document's area has heard of edits, but not yet of a pause after them. */
  isBeingEdited: boolean;
}

/**
 * Stores open documents: each edit at once, before its sender hears that it arrived, and now and then all of it. The
 * area that owns them hears of it.
 */
export function createKeeper(
  storage: DocumentStorage,
  attendant: () => CollabAttendant | undefined,
  { onBehind, onCaughtUp, onTooLarge }: Reports,
) {
  const open = new Map<Document, Kept>();

  const keeper = {
    isBehind: (document: Document) => open.get(document)?.isBehind ?? false,

    follow(document: Document) {
      const { count, size } = storage.editsOf(document.name);
      const kept: Kept = {
        size: storage.sizeOf(document.name) + size,
        edits: count,
        unheard: [],
        isBehind: false,
        isBeingEdited: false,
      };
      open.set(document, kept);
      document.once("destroy", () => open.delete(document));
      document.on("update", (edit: Uint8Array, _origin, _document, transaction: Transaction) => {
        if (!open.has(document)) return;
        append(document, kept, edit, transaction);
        kept.size += edit.length;
        // much of what was ever written may be deleted again
        if (kept.size > DOCUMENT_BYTES) kept.size = encodeStateAsUpdate(document).length;
        if (kept.size > DOCUMENT_BYTES) onTooLarge(document);
      });
      attendant()?.opened?.(document.name, document);
    },

    /** The edits have paused, or gone on for long. */
    pause(document: Document) {
      const kept = open.get(document);
      if (!kept) return;
      if (kept.isBehind || kept.edits >= COMPACT_AFTER_EDITS) store(document, kept);
      if (!kept.isBeingEdited || kept.isBehind) return;
      kept.isBeingEdited = false;
      tellSafely(document, () => attendant()?.stored?.(document.name, document));
    },

    /** The last one has left, though somebody may just be coming back. */
    settle(document: Document) {
      const kept = open.get(document);
      if (kept && (kept.isBehind || kept.edits > 0)) store(document, kept);
      keeper.leave(document);
    },

    /** Has somebody leave a document; everybody where nobody is named. */
    leave(document: Document, userId?: string) {
      const kept = open.get(document);
      if (kept && !kept.isBehind) tellSafely(document, () => attendant()?.left?.(document.name, userId));
    },

    /** Prepares a document for an edit of somebody's window that is about to be taken in. */
    expect(document: Document, edit: Uint8Array) {
      if (deletesUnseen(document, edit)) tellSafely(document, () => attendant()?.losing?.(document.name));
    },

    /** Forgets a deleted document: nothing of it is stored any more, whoever still writes in it. */
    forget: (document: Document) => void open.delete(document),

    catchUp() {
      for (const [document, kept] of open) if (kept.isBehind) store(document, kept);
    },
  };

  function append(document: Document, kept: Kept, edit: Uint8Array, transaction: Transaction) {
    kept.unheard.push(transaction);
    if (kept.isBehind) return;
    try {
      storage.append(document.name, edit, () => tellArea(document, kept));
      kept.unheard = [];
      kept.edits++;
      kept.isBeingEdited = true;
    } catch (error) {
      fail(document, kept, error);
    }
  }

  function store(document: Document, kept: Kept) {
    try {
      storage.replace(document.name, encodeStateAsUpdate(document), () => tellArea(document, kept));
      kept.isBeingEdited ||= kept.unheard.length > 0;
      kept.unheard = [];
      kept.edits = 0;
    } catch (error) {
      return fail(document, kept, error);
    }
    if (!kept.isBehind) return;
    kept.isBehind = false;
    onCaughtUp(document);
  }

  function tellArea(document: Document, { unheard }: Kept) {
    const { edited } = attendant() ?? {};
    for (const transaction of unheard)
      edited?.(document.name, document, transaction, editorOf(transaction.origin));
  }

  function fail(document: Document, kept: Kept, error: unknown) {
    if (kept.isBehind) return;
    console.error(`[backend] "${document.name}" can't be stored`, error);
    kept.isBehind = true;
    onBehind(document);
  }

  return keeper;
}

/** Tells a document's area something. What it does then can fail without harm to the text. */
function tellSafely(document: Document, tell: () => void) {
  try {
    tell();
  } catch (error) {
    console.error(`[backend] after "${document.name}" was stored:`, error);
  }
}

/** The person whose window sent the edit; null for the backend itself. */
function editorOf(origin: unknown): CollabEditor | null {
  if (!isTransactionOrigin(origin) || origin.source !== "connection") return null;
  const visit = origin.connection as Visit;
  const { who, language } = visit.context;
  return { ...who, language, tell: (message) => tell(visit, message) };
}
