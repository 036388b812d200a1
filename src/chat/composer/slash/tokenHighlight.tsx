import type { Ref } from "react";
import type { Span } from "./listSlashOptions.ts";

interface SkillTokenHighlightProps {
  ref: Ref<HTMLDivElement>;
  text: string;
  spans: readonly Span[];
}

/** Lies below the text field, with the same letters at the same places, and marks the commands among them. */
export function SkillTokenHighlight({ ref, text, spans }: SkillTokenHighlightProps) {
  if (spans.length === 0) return null;
  const ends = [0, ...spans.map(({ end }) => end)];
  return (
    <div
      ref={ref}
      aria-hidden
      className="pointer-events-none absolute inset-0 overflow-hidden px-3 pt-2.5 pb-1.5 [overflow-wrap:break-word] whitespace-pre-wrap text-transparent [unicode-bidi:plaintext]"
    >
      {spans.map(({ start, end }, place) => (
        <span key={start}>
          {text.slice(ends[place], start)}
          <mark className="rounded-[4px] bg-selected text-transparent">{text.slice(start, end)}</mark>
        </span>
      ))}
      {/* the field has room for the line that was just begun */}
      {`${text.slice(ends.at(-1))}\n`}
    </div>
  );
}
