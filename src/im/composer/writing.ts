import { create } from "zustand";
import { askBeforeLoss } from "#src/services/askBeforeLoss.ts";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { type IMDraft, imDrafts } from "../model/drafts.ts";

/** Kept in this window alone: browsers don't let a page keep somebody's file. */
export interface PendingFile {
  id: string;
  file: File;
  isImage: boolean;
  /** Whether the file is on its way. */
  isSending?: boolean;
  /** Whether the file couldn't be sent, and waits for another try. */
  hasFailed?: boolean;
}

/** What somebody is writing in a conversation, and the files that go along. */
export interface Writing extends IMDraft {
  files: readonly PendingFile[];
  /** How far the files are on their way, from 0 to 100. */
  progress: number | null;
  /** The words go with the next file, or replace a message: until then nothing else is sent. */
  isHeld: boolean;
}

const NOTHING: Writing = { content: "", files: [], progress: null, isHeld: false };

/** Conversations in which somebody writes in this window; the others are read from where drafts are kept. */
const useWritings = create<{ byConversation: ById<Writing> }>()(() => ({ byConversation: {} }));

registerStoreReset("im-writing", useWritings);
// the person writes in another window, and may go on here
imDrafts.watch((conversationId, draft) => {
  const { files, progress, isHeld } = useWritings.getState().byConversation[conversationId] ?? NOTHING;
  write(conversationId, { ...NOTHING, files, progress, isHeld, ...draft });
});

// files that somebody has chosen or pasted, and not sent
askBeforeLoss(() =>
  Object.values(useWritings.getState().byConversation).some(({ files }) => files.length > 0),
);

export const useWriting = (conversationId: string): Writing =>
  useWritings(({ byConversation }) => byConversation[conversationId] ?? keptWriting(conversationId));

export const writingIn = (conversationId: string): Writing =>
  useWritings.getState().byConversation[conversationId] ?? keptWriting(conversationId);

export function changeWriting(
  conversationId: string,
  change: Partial<Writing> | ((now: Writing) => Partial<Writing>),
): void {
  const now = writingIn(conversationId);
  const next = { ...now, ...(typeof change === "function" ? change(now) : change) };
  write(conversationId, next);
  const { content, replyTo, card, editing } = next;
  const isDraft = content !== "" || replyTo || card || editing;
  imDrafts.keep(conversationId, isDraft ? { content, replyTo, card, editing } : null);
}

/** The words are kept without it; files stay for as long as the window is open. */
export function leaveWriting(conversationId: string): void {
  if (writingIn(conversationId).files.length === 0)
    useWritings.setState(({ byConversation }) => ({
      byConversation: without(byConversation, conversationId),
    }));
}

function write(conversationId: string, writing: Writing): void {
  useWritings.setState(({ byConversation }) => ({
    byConversation: { ...byConversation, [conversationId]: writing },
  }));
}

const known = new WeakMap<IMDraft, Writing>();

/** The same object for the same draft. */
function keptWriting(conversationId: string): Writing {
  const draft = imDrafts.read(conversationId);
  if (!draft) return NOTHING;
  const writing = known.get(draft) ?? { ...NOTHING, ...draft };
  known.set(draft, writing);
  return writing;
}
