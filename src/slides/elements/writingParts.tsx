import { type ReactNode, useLayoutEffect } from "react";
import { LateParts } from "#src/ui/lateParts.tsx";
import { keepTyping } from "#src/ui/typedAhead.ts";

/** An editor for words, whose code may still be on its way when somebody begins to type. `still` stands there until then. */
export const WritingParts = ({ still, children }: { still: ReactNode; children: ReactNode }) => (
  <LateParts
    fallback={
      <>
        <TypingAhead />
        {still}
      </>
    }
  >
    {children}
  </LateParts>
);

function TypingAhead() {
  useLayoutEffect(() => {
    const end = keepTyping();
    // the editor that comes next takes what was typed; without one, the keys are the page's again
    return () => void requestAnimationFrame(() => requestAnimationFrame(end));
  }, []);
  return null;
}
