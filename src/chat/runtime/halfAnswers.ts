import { keptDrafts } from "#src/services/keptDrafts.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { beginWork, endWork, whenWorkIsOver } from "#src/services/workOfWindows.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { type MessageContent, returnToComposer } from "./composerState.ts";
import type { ApprovalActionRequest, ChatAttachment, PendingApproval } from "./types.ts";

interface HalfAnswer {
  interruptId: string;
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

/** What somebody has filled in and not sent, by the conversation: an agent asks one thing at a time. */
const drafts = keptDrafts<HalfAnswer>("answer");
/** Answers that were written in this window: another one that is done with the question removes what both keep. */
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

/** Answers what is left of it: what another window is sending is that one's, unless `isSender`. */
export function takeHalfAnswer(sessionId: string, interruptId: string, isSender = false): MessageContent {
  const [written, kept] = [own.get(sessionId), drafts.read(sessionId)];
  const isOwn = written?.interruptId === interruptId;
  const isKept = kept?.interruptId === interruptId && (isSender || !kept.isBeingSent);
  if (isOwn) own.delete(sessionId);
  if (isKept) drafts.keep(sessionId, null);
  if (isSender) endWork(interruptId);
  const { words = "", files = [] } = (isOwn ? written : isKept && kept) || {};
  return { text: words, attachments: files, contextRefs: [] };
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

/** The person's reasons for a no, as far as they have written them, by the actions that an approval asks for. */
const reasons = new WeakMap<readonly ApprovalActionRequest[], string>();

export const keepHalfReason = ({ actionRequests }: PendingApproval, words: string): void =>
  void reasons.set(actionRequests, words);

/** The approval was settled without this window's word. */
export const returnHalfReason = ({ sessionId, actionRequests }: PendingApproval): void =>
  returnAnswer(sessionId, { text: reasons.get(actionRequests) ?? "", attachments: [], contextRefs: [] });

/** The agent doesn't wait for it any more: the person finds it where they write. */
export const returnAnswer = (sessionId: string, answer: MessageContent): void =>
  returnToComposer(conversationScopeKey(sessionId), answer);
