import { useEffect, useRef, useState } from "react";
import { keepHalfAnswer, readHalfAnswer } from "#src/chat/runtime/halfAnswers.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";

interface Kept<Answer> {
  /** What may lie on this computer. */
  answer: Answer;
  /** What the person has written, as one text. */
  words: string;
}

/**
 * An answer as far as it has got: it outlasts a look at another conversation, and a reload. When the question goes
 * away without it, its words go to the composer.
 */
export function useHalfAnswer<Answer extends object>(
  { sessionId, interruptId }: PendingAskUser,
  initial: () => Answer,
  keptOf: (answer: Answer) => Kept<Answer>,
) {
  const [answer, setAnswer] = useState<Answer>(
    () => (readHalfAnswer(sessionId, interruptId) as Answer | undefined) ?? initial(),
  );
  const kept = useRef(answer);
  useEffect(() => {
    if (kept.current === answer) return;
    kept.current = answer;
    keepHalfAnswer(sessionId, { interruptId, ...keptOf(answer) });
  });
  return [answer, setAnswer] as const;
}
