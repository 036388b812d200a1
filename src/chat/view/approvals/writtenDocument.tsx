/*
 * Previews a document that would be written, and lets one switch between its look and its source.
 * The markdown is split into lines, cut to the first ones until somebody asks for the rest, and
 * then made into pieces: text goes to Markdown, a piece with a table's id shows that table's name,
 * and another shows its title. Both switches are kept apart, so a look at the source doesn't fold
 * the text again.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { useFormulas } from "#src/ui/formulas.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { FIRST_LINES, MoreLines } from "../tools/moreLines.tsx";
import { documentPieces } from "./documentPieces.ts";
import { withoutDisguise } from "./plainText.ts";
import { HitlResourceLabel, RESOURCES } from "./resourceLabel.tsx";

/** A new document as it will look. How it is written shows on a press: links and HTML can hide something. */
export function WrittenDocument({ markdown, source }: { markdown: string; source: ReactNode }) {
  const { t } = useTranslation("chat");
  const [isWhole, setWhole] = useState(false);
  const [isSource, setSource] = useState(false);
  // Without trimEnd, blank lines at the end would count towards the total and could bring up the
  // button for more with nothing behind it.
  const lines = useMemo(() => markdown.trimEnd().split("\n"), [markdown]);
  // Cut before the pieces are made, so lines out of sight cost nothing until they are wanted.
  const pieces = useMemo(
    () => documentPieces(isWhole ? lines : lines.slice(0, FIRST_LINES)),
    [lines, isWhole],
  );
  return (
    <>
      {isSource ? (
        source
      ) : (
        <div className="mt-1.5 overflow-hidden rounded-control border border-line bg-sunken">
          <div className="space-y-2 px-3 py-2">
            {pieces.map((piece, place) =>
              typeof piece === "string" ? (
                // oxlint-disable-next-line react/no-array-index-key -- the text stays as it is
                <Words key={place} text={withoutDisguise(piece)} />
              ) : (
                <dl
                  // oxlint-disable-next-line react/no-array-index-key -- the text stays as it is
                  key={place}
                  className="flex gap-x-3 rounded-control border border-line px-2.5 py-1.5 text-sm"
                >
                  {piece.tableId ? (
                    <HitlResourceLabel id={piece.tableId} {...RESOURCES.table_id} />
                  ) : (
                    <dd>{withoutDisguise(piece.title)}</dd>
                  )}
                </dl>
              ),
            )}
          </div>
          {lines.length > FIRST_LINES && (
            <MoreLines total={lines.length} isWhole={isWhole} onToggle={() => setWhole(!isWhole)} />
          )}
        </div>
      )}
      <Button variant="link" size="small" className="-ml-2" onClick={() => setSource(!isSource)}>
        {isSource ? t("htmlPreview.page", "页面预览") : t("htmlPreview.source", "查看源码")}
      </Button>
    </>
  );
}

/**
 * A component of its own because useFormulas is a hook: the number of pieces changes, so it can't
 * be called within the loop above.
 */
const Words = ({ text }: { text: string }) => <Markdown {...useFormulas(text, "document")} />;
