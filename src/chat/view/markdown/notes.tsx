import { labelled } from "#src/services/phrases.ts";
import { showWithinText } from "#src/ui/markdown.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { MarkdownPart } from "./markdownPart.tsx";
import type { MarkdownPart as Part } from "./splitMarkdown.ts";

/** The notes of an answer, below its words. Each leads back to where it was mentioned. */
export function Notes({ notes, names }: { notes: readonly Part[]; names: string }) {
  const t = useKitTexts();
  return (
    <section
      aria-label={t("markdown.notes")}
      className="space-y-1 border-t border-line pt-2 text-sm text-muted"
    >
      {notes.map(({ note = "", text }, place) => (
        <div key={place} data-place={`note-${note}`} className="flex gap-2 rounded-control">
          <button
            type="button"
            title={t("markdown.backToText")}
            aria-label={labelled(note, t("markdown.backToText"))}
            onClick={({ currentTarget }) =>
              showWithinText(currentTarget, `a[href="${CSS.escape(`#note-${note}`)}"]`)
            }
            className="min-w-4 shrink-0 self-start text-right tabular-nums hover:text-foreground"
          >
            {note}
          </button>
          <div className="min-w-0">
            <MarkdownPart text={text} notes={names} />
          </div>
        </div>
      ))}
    </section>
  );
}
