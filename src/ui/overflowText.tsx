import { type CSSProperties, useRef, useState } from "react";
import { cx } from "./className.ts";
import { Tooltip } from "./tooltip.tsx";

export interface OverflowTooltipTextProps {
  text?: string;
  /** After how many lines the text is cut. */
  lines?: number;
  className?: string;
}

/** By how many pixels a text may be wider than its box: rounding alone can make it so. */
const OVERFLOW_PX = 1;

/** A text that is cut where its room ends; a tooltip then shows the whole. */
export function OverflowTooltipText({ text, lines = 1, className }: OverflowTooltipTextProps) {
  const line = useRef<HTMLSpanElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const look = cx("min-w-0", lines === 1 ? "block truncate" : "line-clamp-(--lines) break-words", className);
  const style = lines === 1 ? undefined : ({ "--lines": lines } as CSSProperties);
  if (!text) return <span className={look} />;

  const isCut = () => {
    const { scrollWidth = 0, clientWidth = 0, scrollHeight = 0, clientHeight = 0 } = line.current ?? {};
    return (
      scrollWidth - clientWidth > OVERFLOW_PX || (lines > 1 && scrollHeight - clientHeight > OVERFLOW_PX)
    );
  };
  return (
    <Tooltip
      content={text}
      open={isOpen}
      onOpenChange={(next) => setIsOpen(next && isCut())}
      className="max-w-80 whitespace-pre-wrap"
    >
      <span ref={line} className={look} style={style}>
        {text}
      </span>
    </Tooltip>
  );
}
