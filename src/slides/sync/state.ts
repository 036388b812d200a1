import type { Doc } from "yjs";
import type { SlideProject } from "#protocol/api/slide.ts";
import type { Participant } from "#src/sharing/presenceAvatars.tsx";
import type { SlideSaveStatus } from "../store/state.ts";

export interface SlideSessionState {
  /** How the deck stands. There are pages from "ready" on; the others after it keep what was shown. */
  status: "loading" | "ready" | "denied" | "refused" | "gone" | "failed";
  /** Why the deck isn't open, in words. */
  failure: string;
  /** The document in which the deck is edited; another one after a reload. */
  document: Doc | null;
  /** "saved": pages travel by requests while the live connection is closed. */
  link: "live" | "saved";
  /** The deck's record without its pages. */
  project: SlideProject | null;
  canEdit: boolean;
  saveStatus: SlideSaveStatus;
  /** What went wrong, or where the edits wait. */
  saveMessage: string;
  /** The others who have the deck open. */
  people: readonly Participant[];
}

export const INITIAL_STATE: SlideSessionState = {
  status: "loading",
  failure: "",
  document: null,
  link: "live",
  project: null,
  canEdit: false,
  saveStatus: "idle",
  saveMessage: "",
  people: [],
};
