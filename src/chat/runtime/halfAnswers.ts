import { keptDrafts } from "#src/services/keptDrafts.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { returnToComposer } from "./composerState.ts";

interface HalfAnswer {
  interruptId: string;
  answer: object;
  /** What of it the person has written, as one text. */
  words: string;
}

/** What somebody has filled in and not sent, by the conversation: an agent asks one thing at a time. */
const drafts = keptDrafts<HalfAnswer>("answer");
/** The same as this window shows it: another one that is done with the question removes what both keep. */
const shown = new Map<string, HalfAnswer>();
registerResetAction("half-answers", "reset", () => shown.clear());

export function keepHalfAnswer(sessionId: string, half: HalfAnswer): void {
  shown.set(sessionId, half);
  drafts.keep(sessionId, half);
}

export function readHalfAnswer(sessionId: string, interruptId: string): object | undefined {
  const half = drafts.read(sessionId);
  if (half?.interruptId !== interruptId) return undefined;
  shown.set(sessionId, half);
  return half.answer;
}

/** Answers the words that are left of it. */
export function takeHalfAnswer(sessionId: string, interruptId: string): string {
  const [own, kept] = [shown.get(sessionId), drafts.read(sessionId)];
  if (own?.interruptId === interruptId) shown.delete(sessionId);
  if (kept?.interruptId === interruptId) drafts.keep(sessionId, null);
  return [own, kept].find((half) => half?.interruptId === interruptId)?.words ?? "";
}

/** The agent doesn't wait for them any more: the person finds them where they write. */
export const returnAnswer = (sessionId: string, text: string): void =>
  returnToComposer(conversationScopeKey(sessionId), { text, attachments: [], contextRefs: [] });
