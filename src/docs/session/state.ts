import type { DocumentRecord } from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Participant } from "#src/sharing/presenceAvatars.tsx";

export type { Participant };

export type SaveState = "idle" | "dirty" | "saving" | "saved" | "error";
export type RecoveryState = "recovering_legacy_draft" | "synced" | "degraded";

export type DocumentInfo = DocumentRecord;

export interface DocumentState {
  /**
   * How the document stands. There is an editor from "ready" on; "denied", "refused" and "gone" keep it while it holds
   * words that are nowhere else.
   */
  status: "loading" | "ready" | "denied" | "refused" | "gone" | "failed";
  /** Why the document isn't open, in words. */
  failure: string;
  /** "saved": the text travels by requests while the live connection is closed. */
  link: "live" | "saved";
  /** Rises with each new editor: whatever hangs on the old one, such as menus, is keyed by this. */
  generation: number;
  document: DocumentInfo | null;
  canEdit: boolean;
  /** The latest that this window has heard of. */
  version: number;
  saveState: SaveState;
  /** How saving goes, in words for the bar above the text. */
  saveMessage: string;
  recoveryState: RecoveryState | null;
  /** The other people in the document. */
  people: readonly Participant[];
  isAgentEditing: boolean;
  /**
   * Whether another version of Norvane has written what this one doesn't know: the text shows, and can't be changed
   * here.
   */
  isNewerThanWindow: boolean;
}

export const INITIAL_STATE: DocumentState = {
  status: "loading",
  failure: "",
  link: "live",
  generation: 0,
  document: null,
  canEdit: false,
  version: -1,
  saveState: "idle",
  saveMessage: "",
  recoveryState: null,
  people: [],
  isAgentEditing: false,
  isNewerThanWindow: false,
};

export interface DocumentDraft {
  pmJson: DocumentNode;
  markdown: string;
  plaintext: string;
}
