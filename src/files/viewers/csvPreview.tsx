import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { delimiterOf, parseCsvPreview } from "./delimitedText.ts";

export interface CsvPreviewProps {
  content: string;
  /** It is only the beginning of the file. */
  truncated?: boolean;
  fileName: string;
  /** Under which the window remembers where somebody was. */
  place: string;
}

const NARROWEST_PX = 128;
const WIDEST_PX = 280;
const LETTER_PX = 8;

/** A text with commas or tabs as the table that it means. */
export function CsvPreview({ content, truncated = false, fileName, place }: CsvPreviewProps) {
  const { t } = useTranslation("context");
  const scroller = useKeptScroll(place);
  const table = useMemo(
    () => parseCsvPreview(content, { delimiter: delimiterOf(fileName) }),
    [content, fileName],
  );
  const { headers, rows } = table;
  const widths = useMemo(
    () => headers.map((name, column) => widthOf([name, ...rows.map((row) => row[column]!)])),
    [headers, rows],
  );
  if (headers.length === 0) return <p className="m-auto text-muted">{t("csv.empty", "CSV 文件为空")}</p>;

  const style = { gridTemplateColumns: `64px ${widths.map((width) => `${width}px`).join(" ")}` };
  return (
    <>
      <VirtualList
        role="table"
        aria-label={fileName}
        items={rows}
        keyOf={(_, at) => String(at)}
        rowHeight={32}
        scrollerRef={scroller}
        className="flex-1 overflow-x-auto border-t border-line"
        listClassName="w-max min-w-full"
        before={
          <div
            role="row"
            style={style}
            className="sticky top-0 z-2 grid h-9 w-max min-w-full bg-sunken font-semibold"
          >
            <span role="presentation" className={NUMBER} />
            {headers.map((name, column) => (
              <span key={column} role="columnheader" title={name} className={CELL}>
                <span className="truncate">{name}</span>
              </span>
            ))}
          </div>
        }
      >
        {(row, at) => (
          <div role="row" style={style} className="grid min-h-8">
            <span role="rowheader" className={NUMBER}>
              {at + 1}
            </span>
            {row.map((value, column) => (
              <span key={column} role="cell" className={CELL}>
                <span className="min-w-0 py-1.5 [overflow-wrap:anywhere] whitespace-pre-wrap">{value}</span>
              </span>
            ))}
          </div>
        )}
      </VirtualList>
      {(table.truncated || truncated) && (
        <p className="truncate border-t border-line px-4 py-1.5 text-sm text-muted">
          {t("csv.truncated", {
            rows: rows.length,
            fileName,
            defaultValue: "仅展示前 {{rows}} 行，完整内容请用系统应用打开：{{fileName}}",
          })}
        </p>
      )}
    </>
  );
}

const CELL = "flex min-w-0 items-center border-r border-b border-line px-2";
const NUMBER =
  "sticky left-0 z-1 flex items-center justify-end border-r border-b border-line bg-sunken px-2 text-sm font-normal text-faint tabular-nums";

function widthOf(texts: readonly string[]): number {
  const longest = texts.reduce((most, { length }) => Math.max(most, length), 0);
  return Math.min(WIDEST_PX, Math.max(NARROWEST_PX, longest * LETTER_PX + 16));
}
