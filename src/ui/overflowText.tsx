import { useRef, useState } from "react";
import { cx } from "./className.ts";
import { Tooltip } from "./tooltip.tsx";

export interface OverflowTooltipTextProps {
  text?: string;
  className?: string;
}

/** Rounding alone can make a text a pixel wider than its box. */
const OVERFLOW_PX = 1;

/** One line of text; when it is cut, a tooltip shows the whole. */
export function OverflowTooltipText({ text, className }: OverflowTooltipTextProps) {
  const line = useRef<HTMLSpanElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const look = cx("block min-w-0 truncate", className);
  if (!text) return <span className={look} />;

  const isCut = () => {
    const { scrollWidth = 0, clientWidth = 0 } = line.current ?? {};
    return scrollWidth - clientWidth > OVERFLOW_PX;
  };
  return (
    <Tooltip
      content={text}
      open={isOpen}
      onOpenChange={(next) => setIsOpen(next && isCut())}
      className="max-w-80 whitespace-pre-wrap"
    >
      <span ref={line} className={look}>
        {text}
      </span>
    </Tooltip>
  );
}
