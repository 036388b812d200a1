import { keptDrafts } from "#src/services/keptDrafts.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { beginWork, endWork, whenWorkIsOver } from "#src/services/workOfWindows.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { type MessageContent, returnToComposer } from "./composerState.ts";
import type { ChatAttachment } from "./types.ts";

interface HalfAnswer {
  answer: object;
  /** What the person has written of the answer, as one text. */
  words: string;
  /** The files among the answer that have arrived. */
  files?: readonly ChatAttachment[];
  /**
   * Whether one of the windows is sending the answer to the agent: it alone hears whether that was the one that counts.
   */
  isBeingSent?: boolean;
}

/** What somebody has filled in and not sent, by the id of the question or approval. */
const drafts = keptDrafts<HalfAnswer>("answer");
/** Answers that were written in this window: another one that is done with the question removes what both keep. */
const own = new Map<string, HalfAnswer>();
registerResetAction("half-answers", "reset", () => own.clear());

export function keepHalfAnswer(interruptId: string, half: HalfAnswer): void {
  own.set(interruptId, half);
  drafts.keep(interruptId, half);
}

export function noteSending(interruptId: string, isBeingSent: boolean): void {
  if (isBeingSent) beginWork(interruptId);
  const kept = drafts.read(interruptId);
  if (kept) drafts.keep(interruptId, { ...kept, isBeingSent });
  if (!isBeingSent) endWork(interruptId);
}

export const readHalfAnswer = (interruptId: string) => drafts.read(interruptId)?.answer;

/** Answers what is left of it: what another window is sending is that one's, unless `isSender`. */
export function takeHalfAnswer(interruptId: string, isSender = false): MessageContent {
  const [written, kept] = [own.get(interruptId), drafts.read(interruptId)];
  const isKept = kept && (isSender || !kept.isBeingSent);
  own.delete(interruptId);
  if (isKept) drafts.keep(interruptId, null);
  if (isSender) endWork(interruptId);
  const { words = "", files = [] } = written ?? (isKept ? kept : {});
  return { text: words, attachments: files, contextRefs: [] };
}

/** The question has closed. A window that was sending an answer may have ended before it heard what became of it. */
export function returnHalfAnswer(sessionId: string, interruptId: string): void {
  returnAnswer(sessionId, takeHalfAnswer(interruptId));
  if (drafts.read(interruptId))
    void whenWorkIsOver(interruptId).then(() => returnAnswer(sessionId, takeHalfAnswer(interruptId, true)));
}

/** The agent doesn't wait for it any more: the person finds it where they write. */
export const returnAnswer = (sessionId: string, answer: MessageContent): void =>
  returnToComposer(conversationScopeKey(sessionId), answer);
