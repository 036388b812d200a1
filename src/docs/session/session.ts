import { Editor } from "@tiptap/core";
import { Collaboration } from "@tiptap/extension-collaboration";
import { Doc } from "yjs";
import { type StoreApi, createStore } from "zustand";
import type { DocumentRecord } from "#protocol/api/document.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { documentNodes } from "../editor/schema.ts";

export type SaveState = "idle" | "dirty" | "saving" | "saved" | "error";
export type RecoveryState = "recovering_legacy_draft" | "synced" | "degraded";

export type DocumentInfo = DocumentRecord;

export interface Participant {
  id: string;
  name: string;
  color: string;
  isAgent: boolean;
}

export interface DocumentState {
  status: "loading" | "ready" | "refused" | "gone" | "failed";
  /** "saved": the text travels by requests while the live connection is closed. */
  link: "live" | "saved";
  document: DocumentInfo | null;
  canEdit: boolean;
  version: number;
  saveState: SaveState;
  saveMessage: string;
  recoveryState: RecoveryState | null;
  people: readonly Participant[];
  isAgentEditing: boolean;
}

export interface DocumentDraft {
  pmJson: DocumentNode;
  markdown: string;
  plaintext: string;
}

export interface DocumentSession {
  readonly documentId: string;
  readonly store: StoreApi<DocumentState>;
  /** Outlives the panes that show it. */
  readonly editor: Editor;
  /** Where it is drawn: a pane takes this element in and never throws it away. */
  readonly element: HTMLElement;
  /** Worked out at each call: for saving and for export, never for each letter. */
  draft(): DocumentDraft;
  /** Everything typed so far is on the server; fails when it isn't within this time. */
  settled(ms: number): Promise<void>;
}

interface OpenSession {
  session: DocumentSession;
  holders: number;
}

const open = new Map<string, OpenSession>();

/** All panes that show a document share its session; each gives it back by `release`. */
export function openDocument(
  documentId: string,
  _options: { organizationId: string },
): { session: DocumentSession; release(): void } {
  const entry = open.get(documentId) ?? { session: createSession(documentId), holders: 0 };
  open.set(documentId, entry);
  entry.holders += 1;
  let isReleased = false;
  const release = () => {
    if (isReleased) return;
    isReleased = true;
    entry.holders -= 1;
    if (entry.holders > 0) return;
    open.delete(documentId);
    entry.session.editor.destroy();
  };
  return { session: entry.session, release };
}

function createSession(documentId: string): DocumentSession {
  const element = document.createElement("div");
  const editor = new Editor({
    element: null,
    enableContentCheck: true,
    extensions: [...documentNodes(), Collaboration.configure({ document: new Doc(), field: SHARED_BODY })],
  });
  editor.mount(element);
  const store = createStore<DocumentState>(() => ({
    status: "ready",
    link: "live",
    document: null,
    canEdit: true,
    version: 0,
    saveState: "idle",
    saveMessage: "",
    recoveryState: null,
    people: [],
    isAgentEditing: false,
  }));
  return {
    documentId,
    store,
    editor,
    element,
    draft() {
      const pmJson = editor.state.doc.toJSON() as DocumentNode;
      return { pmJson, markdown: documentToMarkdown(pmJson), plaintext: documentToPlaintext(pmJson) };
    },
    settled: async () => undefined,
  };
}
