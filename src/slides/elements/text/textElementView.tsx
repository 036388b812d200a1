import { type RefObject, useLayoutEffect, useRef } from "react";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { useKeptColumns } from "./columns.ts";
import { SlideHtml } from "./slideHtml.tsx";
import { getTextBoxStyle } from "./textBoxStyle.ts";
import { useLoadedFonts } from "./useLoadedFonts.ts";

export interface TextElementViewProps {
  element: SlideTextElement;
  boxRef?: RefObject<HTMLDivElement | null>;
}

/** A text box for reading. */
export function TextElementView({ element, boxRef }: TextElementViewProps) {
  const holder = useRef<HTMLDivElement>(null);
  const ownBox = useRef<HTMLDivElement>(null);
  const box = boxRef ?? ownBox;
  const { autoFit, columns, vertical = false } = element;
  useKeptColumns(box, columns !== undefined && !autoFit, vertical);
  useLoadedFonts(autoFit === "shrink");
  // at each drawing: the box has changed, or its fonts have come
  useLayoutEffect(() => {
    if (autoFit === "shrink") shrinkToFit(holder.current!, vertical);
    else clearFit(holder.current!);
  });

  return (
    <div ref={box} id={`kivslide-text-${element.id}`} style={getTextBoxStyle(element)}>
      <SlideHtml ref={holder} className="kivslide-text-content" html={element.content} />
    </div>
  );
}

const LEAST_SCALE = 0.25;
/** How often a size is tried. Each try halves how far it may be from the best one. */
const TRIES = 6;

/** Draws words that are too long for their box smaller, all alike, and as large as they still fit. */
function shrinkToFit(holder: HTMLElement, isVertical: boolean): void {
  clearFit(holder);
  const box = holder.parentElement!;
  const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(box);
  const visible = isVertical
    ? box.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight)
    : box.clientHeight - parseFloat(paddingTop) - parseFloat(paddingBottom);
  const needed = () => (isVertical ? holder.scrollWidth : holder.scrollHeight);
  if (needed() <= Math.ceil(visible) || needed() <= 0) return;
  // smaller words have longer lines, and so fewer of them
  const widen = (scale: number) => (holder.style[isVertical ? "height" : "width"] = `${100 / scale}%`);
  let [scale, tooLarge] = [LEAST_SCALE, 1];
  for (let tries = 0; tries < TRIES; tries++) {
    const middle = (scale + tooLarge) / 2;
    widen(middle);
    if (needed() * middle <= visible) scale = middle;
    else tooLarge = middle;
  }
  widen(scale);
  Object.assign(holder.style, {
    transform: `scale(${scale})`,
    transformOrigin: isVertical ? "100% 0" : "0 0",
  });
  // takes the room that it shows in, so that it stands at the top, in the middle or at the bottom as before
  const length = isVertical ? holder.offsetWidth : holder.offsetHeight;
  holder.style.marginBlockEnd = `${-length * (1 - scale)}px`;
}

function clearFit(holder: HTMLElement): void {
  Object.assign(holder.style, {
    transform: "",
    transformOrigin: "",
    width: "",
    height: "",
    marginBlockEnd: "",
  });
}
