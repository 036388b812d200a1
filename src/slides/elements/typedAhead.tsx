import { type ReactNode, useLayoutEffect } from "react";
import { LateParts } from "#src/ui/lateParts.tsx";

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

let letters = "";
let end: (() => void) | undefined;

function TypingAhead() {
  useLayoutEffect(() => {
    end?.();
    letters = "";
    window.addEventListener("keydown", keep, true);
    end = () => {
      window.removeEventListener("keydown", keep, true);
      end = undefined;
    };
    const own = end;
    // the editor that comes next takes what was typed; without one, the keys are the page's again
    return () => void requestAnimationFrame(() => requestAnimationFrame(own));
  }, []);
  return null;
}

function keep(event: KeyboardEvent): void {
  const { key, target } = event;
  const isLetter = key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
  const isInField = target instanceof Element && target.closest("input, textarea, select, [contenteditable]");
  if (!isLetter || isInField) return;
  letters += key;
  event.preventDefault();
  event.stopPropagation();
}

/** What somebody has typed before the editor was there. */
export function takeTypedAhead(): string {
  end?.();
  const typed = letters;
  letters = "";
  return typed;
}
