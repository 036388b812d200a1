/*
 * Shows the words that an agent puts into a document as a marked change in Markdown, under a title
 * that leads to the document. The hunks come from the answer or else from the input, and layOut
 * makes them into the lines that are drawn. The same hunks serve atChange, which on a click adds
 * the first new words to the link, so that the document can open at that passage.
 */
import { FileText } from "lucide-react";
import { useMemo } from "react";
import { plainWords } from "#protocol/plainWords.ts";
import { text } from "#src/bridge/values.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { useKeptOpen } from "../kept.ts";
import { passageOf } from "../openReference.ts";
import { answerOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { type DiffHunk, decodeDiffResult, layOut, buildUnifiedDiffText } from "./changes.ts";
import { FIRST_LINES, MoreLines } from "./moreLines.tsx";
import { proposedChanges } from "./proposedChanges.ts";

/** What an agent writes into a document, and a way there. */
export function DocumentView(props: ToolCardProps) {
  const { call, tabScopeKey } = props;
  const { id, name, phase, input, data } = call;
  const [isWhole, setWhole] = useKeptOpen(`change:${id}`);
  // Unlike in DiffCardRenderer, an answer that is empty or can't be read falls back to the
  // proposed change, even when the call is done.
  const hunks = useMemo(() => {
    const made = phase === "done" ? decodeDiffResult(answerOf(data)) : null;
    return made?.length ? made : proposedChanges(name, input);
  }, [phase, name, input, data]);
  const { lines, marks } = useMemo(() => layOut(hunks), [hunks]);
  // With neither an answer nor a proposal to show, the general card takes over. This has to stay
  // below the hooks.
  if (lines.length === 0) return <GenericToolCard {...props} />;

  const title = text(data["title"]) ?? text(input["title"]) ?? "";
  const link = text(data["link"]);
  const total = lines.length;
  const shown = isWhole ? total : FIRST_LINES;
  // The address with the passage is made on the click, not on each render. Without a link the
  // title is plain text.
  return (
    <CodeBlock
      title={
        <>
          <FileText size={16} aria-hidden className="shrink-0 text-faint" />
          {link ? (
            <button
              type="button"
              onClick={() => void openResourceUrlInSpace(atChange(link, hunks), tabScopeKey)}
              className="truncate font-semibold text-foreground hover:underline"
            >
              {title}
            </button>
          ) : (
            <span className="truncate font-semibold text-foreground">{title}</span>
          )}
        </>
      }
      text={lines.slice(0, shown).join("\n")}
      wholeText={buildUnifiedDiffText(hunks)}
      language="markdown"
      marks={marks.slice(0, shown)}
      wrap
      footer={
        total > FIRST_LINES && (
          <MoreLines {...{ total, isWhole }} isCut={false} onToggle={() => setWhole(!isWhole)} />
        )
      }
    />
  );
}

/** The document at the first words that are new in it. */
export function atChange(link: string, hunks: readonly DiffHunk[]): string {
  const added = hunks.flatMap(({ lines }) => lines.filter(({ mark }) => mark === "added"));
  // The number of a list item goes first, so "2) Costs" is looked for as "Costs". Lines without a
  // letter or digit in any script, such as a rule of hyphens, are passed over. If no line is left,
  // full_text is undefined.
  const full_text = added
    .map((line) => plainWords(line.text.replace(/^\s*\d+[.)]\s/, "")))
    .find((words) => /[\p{L}\p{N}]/u.test(words));
  const pointer = parseResourcePointer(link);
  // What the link already has in meta is kept, unless the passage brings a field of the same name.
  return serializeSelfFormat({ ...pointer, meta: { ...pointer.meta, ...passageOf({ full_text }) } });
}
