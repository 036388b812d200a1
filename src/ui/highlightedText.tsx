import type { ReactNode } from "react";

/** A text in which `<em>…</em>` marks what was found. Whatever else looks like markup is shown as it stands. */
export function HighlightedText({ html }: { html: string }): ReactNode {
  return html
    .split(/(<em>.*?<\/em>)/gis)
    .filter(Boolean)
    .map((run, index) =>
      /^<em>.*<\/em>$/is.test(run) ? (
        <mark key={index} className={FOUND}>
          {run.slice(4, -5)}
        </mark>
      ) : (
        run
      ),
    );
}

/** Marks the words wherever they stand in the text, in small letters or capitals. */
export function MarkedWords({ text, words }: { text: string; words: string }): ReactNode {
  if (!words.trim()) return text;
  return text.split(new RegExp(`(${words.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")})`, "i")).map((run, index) =>
    index % 2 === 1 ? (
      <mark key={index} className={FOUND}>
        {run}
      </mark>
    ) : (
      run
    ),
  );
}

const FOUND = "rounded-[2px] bg-warning/20 text-foreground";
