import { useEffect, useRef, useState } from "react";
import { keepHalfAnswer, readHalfAnswer } from "#src/chat/runtime/halfAnswers.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";

/** An answer as far as it has got: it outlasts a look at another conversation, and a reload. */
export function useHalfAnswer<Answer extends object>(
  { sessionId, interruptId }: PendingAskUser,
  initial: () => Answer,
  /** What of it may lie on this computer. */
  keptPartOf: (answer: Answer) => Answer = (answer) => answer,
) {
  const [answer, setAnswer] = useState<Answer>(
    () => (readHalfAnswer(sessionId, interruptId) as Answer | undefined) ?? initial(),
  );
  const kept = useRef(answer);
  useEffect(() => {
    if (kept.current === answer) return;
    kept.current = answer;
    keepHalfAnswer(sessionId, interruptId, keptPartOf(answer));
  });
  return [answer, setAnswer] as const;
}
