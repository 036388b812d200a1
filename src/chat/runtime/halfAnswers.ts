import { keptDrafts } from "#src/services/keptDrafts.ts";

interface HalfAnswer {
  interruptId: string;
  answer: object;
}

/** What somebody has filled in and not sent, by the conversation: an agent asks one thing at a time. */
const drafts = keptDrafts<HalfAnswer>("answer");

export const keepHalfAnswer = (sessionId: string, interruptId: string, answer: object): void =>
  drafts.keep(sessionId, { interruptId, answer });

export function readHalfAnswer(sessionId: string, interruptId: string): object | undefined {
  const draft = drafts.read(sessionId);
  return draft?.interruptId === interruptId ? draft.answer : undefined;
}

export function forgetHalfAnswer(sessionId: string, interruptId: string): void {
  if (readHalfAnswer(sessionId, interruptId)) drafts.keep(sessionId, null);
}
