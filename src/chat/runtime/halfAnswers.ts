import { keptDrafts } from "#src/services/keptDrafts.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { beginWork, endWork, whenWorkIsOver } from "#src/services/workOfWindows.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { returnToComposer } from "./composerState.ts";

interface HalfAnswer {
  interruptId: string;
  answer: object;
  /** What of it the person has written, as one text. */
  words: string;
  /** It is on its way to the agent from one of the windows, which alone hears whether it was the one that counts. */
  isBeingSent?: boolean;
}

/** What somebody has filled in and not sent, by the conversation: an agent asks one thing at a time. */
const drafts = keptDrafts<HalfAnswer>("answer");
/** What was written in this window: another one that is done with the question removes what both keep. */
const own = new Map<string, HalfAnswer>();
registerResetAction("half-answers", "reset", () => own.clear());

export function keepHalfAnswer(sessionId: string, half: HalfAnswer): void {
  own.set(sessionId, half);
  drafts.keep(sessionId, half);
}

export function noteSending(sessionId: string, interruptId: string, isBeingSent: boolean): void {
  if (isBeingSent) beginWork(interruptId);
  const kept = drafts.read(sessionId);
  if (kept?.interruptId === interruptId) drafts.keep(sessionId, { ...kept, isBeingSent });
  if (!isBeingSent) endWork(interruptId);
}

export function readHalfAnswer(sessionId: string, interruptId: string): object | undefined {
  const half = drafts.read(sessionId);
  return half?.interruptId === interruptId ? half.answer : undefined;
}

/** Answers the words that are left of it: those that another window is sending are that one's, unless `isSender`. */
export function takeHalfAnswer(sessionId: string, interruptId: string, isSender = false): string {
  const [written, kept] = [own.get(sessionId), drafts.read(sessionId)];
  const isOwn = written?.interruptId === interruptId;
  const isKept = kept?.interruptId === interruptId && (isSender || !kept.isBeingSent);
  if (isOwn) own.delete(sessionId);
  if (isKept) drafts.keep(sessionId, null);
  if (isSender) endWork(interruptId);
  return (isOwn ? written.words : isKept && kept.words) || "";
}

/** The question has closed. A window that was sending an answer may have ended before it heard what became of it. */
export function returnHalfAnswer(sessionId: string, interruptId: string): void {
  returnAnswer(sessionId, takeHalfAnswer(sessionId, interruptId));
  const kept = drafts.read(sessionId);
  if (kept?.interruptId === interruptId)
    void whenWorkIsOver(interruptId).then(() =>
      returnAnswer(sessionId, takeHalfAnswer(sessionId, interruptId, true)),
    );
}

/** The agent doesn't wait for them any more: the person finds them where they write. */
export const returnAnswer = (sessionId: string, text: string): void =>
  returnToComposer(conversationScopeKey(sessionId), { text, attachments: [], contextRefs: [] });
