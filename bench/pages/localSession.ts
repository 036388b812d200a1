/*
 * Puts a real editor into a session whose surroundings are fixed: the state never changes, and
 * saving or retrying does nothing.
 */
import { Doc } from "yjs";
import { createStore } from "zustand";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { createScope, type DocumentScope } from "#src/docs/blocks/documentScope.ts";
import type { DocumentSession, DocumentState } from "#src/docs/session/session.ts";
import { INITIAL_STATE } from "#src/docs/session/state.ts";
import { draftOf, openText } from "#src/docs/session/text.ts";

/** A document that lies in this page alone. In `shared` others can write in it. */
export function openLocalDocument(content: DocumentNode, shared = new Doc()): DocumentSession {
  const element = document.createElement("div");
  // The scope is needed to open the text, yet the editor exists only afterwards. The arrow
  // function reads it late; calling it before openText has returned would throw.
  const scope: DocumentScope = createScope("local", () => editor);
  const { editor, portals, replace } = openText({ element, scope, shared });
  replace(content);
  const state: DocumentState = { ...INITIAL_STATE, status: "ready", generation: 1, canEdit: true };
  return {
    documentId: "local",
    store: createStore(() => state),
    element,
    scope,
    editor,
    portals,
    draft: () => draftOf(editor),
    // Resolves at once, as there is nothing to wait for.
    settled: async () => undefined,
    update: async () => undefined,
    retry: () => undefined,
  };
}
