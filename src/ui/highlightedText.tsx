import type { ReactNode } from "react";

/** A text in which `<em>…</em>` marks what was found. Whatever else looks like markup is shown as it stands. */
export function HighlightedText({ html }: { html: string }): ReactNode {
  return html
    .split(/(<em>.*?<\/em>)/gis)
    .filter(Boolean)
    .map((run, index) =>
      /^<em>.*<\/em>$/is.test(run) ? (
        <mark key={index} className="rounded-[2px] bg-warning/20 text-foreground">
          {run.slice(4, -5)}
        </mark>
      ) : (
        run
      ),
    );
}
