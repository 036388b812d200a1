import { useEffect, useRef } from "react";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { isMadeHere } from "../../store/elements.ts";
import { boxWithLength, naturalLength } from "./fit.ts";
import { TextElementView } from "./textElementView.tsx";

const NOTICED_PX = 2;

/**
 * A text box on the canvas. One that grows with its words does so also when their size is changed beside it; only in the
 * window that has changed them, since others may have other fonts.
 */
export function FittedText({ element }: { element: SlideTextElement }) {
  const { store, history } = useDeck();
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (element.autoFit !== "resize" || !isMadeHere(element)) return undefined;
    const { id, vertical = false } = element;
    const side = vertical ? "width" : "height";
    const frame = requestAnimationFrame(() => {
      const length = naturalLength(box.current!, vertical);
      if (Math.abs(length - element[side]) <= NOTICED_PX) return;
      history.getState().joinStep();
      store.getState().updateElement(id, boxWithLength(element, length));
    });
    return () => cancelAnimationFrame(frame);
  }, [element, store, history]);
  return <TextElementView element={element} boxRef={box} />;
}
