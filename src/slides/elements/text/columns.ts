import { type CSSProperties, type RefObject, useLayoutEffect } from "react";
import type { SlideColumns } from "#protocol/slides/model.ts";
import { useLoadedFonts } from "./useLoadedFonts.ts";

const [HEIGHT, FILL] = ["--column-height", "--column-fill"] as const;
const NOTICED_PX = 2;

/**
 * The columns of what lies in a box. The first one is filled before the next one begins, unless the box goes by its
 * words.
 */
export const columnStyle = ({ columns, columnGap = 0 }: SlideColumns, isFitted: boolean): CSSProperties =>
  columns
    ? ({
        "--text-columns": columns,
        "--column-gap": `${columnGap}px`,
        ...(!isFitted && { [HEIGHT]: "100%", [FILL]: "auto" }),
      } as CSSProperties)
    : {};

/**
 * Words that are too long for their columns make all of these longer: by themselves they would go on in further columns,
 * beside the box. Answers whether they are.
 */
export function keepInColumns(box: HTMLElement, isVertical = false): boolean {
  const words = box.querySelector(".kivslide-text-content, .kivslide-text-editor");
  if (!words) return false;
  const fill = (height: string, way: string) => {
    box.style.setProperty(HEIGHT, height);
    box.style.setProperty(FILL, way);
  };
  fill("100%", "auto");
  const more = isVertical ? words.scrollHeight - words.clientHeight : words.scrollWidth - words.clientWidth;
  if (more > NOTICED_PX) fill("auto", "balance");
  return more > NOTICED_PX;
}

/** Keeps the columns of a box of a fixed size. */
export function useKeptColumns(
  box: RefObject<HTMLElement | null>,
  hasColumns: boolean,
  isVertical?: boolean,
) {
  useLoadedFonts(hasColumns);
  // at each drawing: words or box have changed, or fonts have come
  useLayoutEffect(() => {
    if (hasColumns) keepInColumns(box.current!, isVertical);
  });
}
