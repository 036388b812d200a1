import { useEffect, useEffectEvent, useState } from "react";
import { create } from "zustand";
import { keepHalfAnswer, readHalfAnswer } from "#src/chat/runtime/halfAnswers.ts";
import { isSettled } from "#src/chat/runtime/sessionQuestions.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { type ById, without } from "#src/services/byId.ts";
import { registerResetAction } from "#src/services/resets.ts";

interface Kept<Answer> {
  /** What of the answer may lie on this computer. */
  answer: Answer;
  /** What the person has written, as one text. */
  words: string;
  files?: readonly ChatAttachment[];
}

/**
 * Answers by their question. They belong to no panel: a file arrives while the person looks at another conversation.
 */
const useAnswers = create<ById<object>>(() => ({}));
registerResetAction("answers-in-work", "reset", () => useAnswers.setState({}, true));

/** How many panels show a question: a conversation may stand in its task and above another page at once. */
const panels = new Map<string, number>();

/**
 * An answer as far as it has got: it outlasts a look at another conversation, and a reload. When the question goes
 * away without it, its words and files go to the composer. `unseenOf` says what this window alone has to remember of it
 * while it is out of sight.
 */
export function useHalfAnswer<Answer extends object>(
  { sessionId, interruptId }: { sessionId: string; interruptId: string },
  initial: () => Answer,
  keptOf: (answer: Answer) => Kept<Answer>,
  unseenOf: (answer: Answer) => Answer | undefined = () => undefined,
) {
  const [begun] = useState(() => (readHalfAnswer(interruptId) as Answer | undefined) ?? initial());
  const answer = (useAnswers((answers) => answers[interruptId]) as Answer | undefined) ?? begun;
  const setAnswer = (change: (before: Answer) => Answer) => {
    if (isSettled(sessionId, interruptId)) return;
    const next = change((useAnswers.getState()[interruptId] as Answer | undefined) ?? begun);
    useAnswers.setState({ [interruptId]: next });
    keepHalfAnswer(interruptId, keptOf(next));
  };
  const leave = useEffectEvent(() => {
    const unseen = isSettled(sessionId, interruptId) ? undefined : unseenOf(answer);
    useAnswers.setState((answers) => {
      const others = without(answers, interruptId);
      return unseen ? { ...others, [interruptId]: unseen } : others;
    }, true);
  });
  useEffect(() => {
    panels.set(interruptId, (panels.get(interruptId) ?? 0) + 1);
    return () => {
      const others = panels.get(interruptId)! - 1;
      if (others > 0) return void panels.set(interruptId, others);
      panels.delete(interruptId);
      leave();
    };
  }, [interruptId]);
  return [answer, setAnswer] as const;
}
