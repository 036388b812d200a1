import type { Document } from "@hocuspocus/server";
import { encodeStateAsUpdate } from "yjs";
import { DOCUMENT_BYTES } from "./limits.ts";
import type { DocumentStorage } from "./storage.ts";

interface Reports {
  /** The newest edits exist in memory only. */
  onBehind(document: Document): void;
  onCaughtUp(document: Document): void;
  onTooLarge(document: Document): void;
}

/** Stores open documents: each edit at once, before its sender hears that it arrived, and now and then all of it. */
export function createKeeper(storage: DocumentStorage, { onBehind, onCaughtUp, onTooLarge }: Reports) {
  /** Those with edits that could not be stored. Only storing all of it makes up for them. */
  const behind = new Set<Document>();

  const keeper = {
    isBehind: (document: Document) => behind.has(document),

    follow(document: Document) {
      let size = storage.sizeOf(document.name);
      document.on("update", (edit: Uint8Array) => {
        append(document, edit);
        size += edit.length;
        // much of what was ever written may be deleted again
        if (size > DOCUMENT_BYTES) size = encodeStateAsUpdate(document).length;
        if (size > DOCUMENT_BYTES) onTooLarge(document);
      });
    },

    store(document: Document) {
      try {
        storage.replace(document.name, encodeStateAsUpdate(document));
        if (behind.delete(document)) onCaughtUp(document);
      } catch (error) {
        fail(document, error);
      }
    },

    catchUp() {
      for (const document of behind) keeper.store(document);
    },
  };

  function append(document: Document, edit: Uint8Array) {
    if (behind.has(document)) return;
    try {
      storage.append(document.name, edit);
    } catch (error) {
      fail(document, error);
    }
  }

  function fail(document: Document, error: unknown) {
    if (behind.has(document)) return;
    console.error(`[backend] "${document.name}" can't be stored`, error);
    behind.add(document);
    onBehind(document);
  }

  return keeper;
}
