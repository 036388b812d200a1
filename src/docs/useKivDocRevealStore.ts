import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** A place in a document: its blocks, or words that stand there. */
export interface DocumentReveal {
  kind: "doc_selection";
  blockIds?: readonly string[];
  fullText?: string | undefined;
  /** Whether the person goes on at that place. Else the keyboard stays where it is. */
  takesKeyboard?: boolean;
}

interface RevealState {
  pending: ById<DocumentReveal>;
  /** Chooses a place that the document shows as soon as it is open. */
  setPendingReveal(documentId: string, reveal: DocumentReveal): void;
  /** Takes the place that a document's pane shall show: each is shown once. */
  takePendingReveal(documentId: string): DocumentReveal | undefined;
}

/** Where in a document somebody wants to go, who opens it by a link or a search. */
export const useKivDocRevealStore = create<RevealState>()((set, get) => ({
  pending: {},
  setPendingReveal: (documentId, reveal) =>
    set(({ pending }) => ({ pending: { ...pending, [documentId]: reveal } })),
  takePendingReveal(documentId) {
    const reveal = get().pending[documentId];
    if (reveal) set(({ pending }) => ({ pending: without(pending, documentId) }));
    return reveal;
  },
}));

registerStoreReset("document-reveals", useKivDocRevealStore);
