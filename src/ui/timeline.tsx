/*
 * Draws one list item with a dot and its piece of a vertical line, which joins the next item's
 * piece.
 */
import type { ReactNode } from "react";
import { Age, type AgeProps } from "./age.tsx";

export interface TimelineEntryProps extends Pick<AgeProps, "time" | "words"> {
  title: ReactNode;
  badge?: ReactNode;
  children?: ReactNode;
}

/** A moment on the line of what was: an item of an `<ol>`, newest first. */
export function TimelineEntry({ title, badge, time, words, children }: TimelineEntryProps) {
  // The piece begins 0.5rem below the item's top and runs 8px past its bottom, to where the next
  // one begins; the last item hides its own.
  return (
    <li className="relative pb-4 pl-6 before:absolute before:top-2 before:bottom-[-8px] before:left-[7px] before:w-px before:bg-line-strong last:before:hidden">
      <span aria-hidden className="absolute top-1.5 left-1 size-[7px] rounded-full bg-muted" />
      <div className="flex items-center gap-2">
        <span className="min-w-0 truncate font-semibold">{title}</span>
        {badge}
        <Age time={time} words={words} className="ml-auto" />
      </div>
      <div className="text-muted">{children}</div>
    </li>
  );
}
