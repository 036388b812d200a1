import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { useKeptOpen } from "../kept.ts";
import { type CellType, CliCell, typeOfColumn } from "./dataCell.tsx";
import { type SqlResult, writeCsv } from "./recordResults.ts";

export interface ResultTableProps {
  /** The name under which the window remembers whether all rows show. */
  id: string;
  result: SqlResult;
  /** What stands in place of the number of rows. */
  title?: string | undefined;
  /** The types of the columns, where somebody knows them. */
  types?: readonly (CellType | undefined)[];
}

/** How many rows show at first: as many as show what the others are like. */
const FIRST_ROWS = 10;

/** Rows of data, to look at. */
export function ResultTable({ id, result, title, types = [] }: ResultTableProps) {
  const { t } = useTranslation("chat");
  const [isWhole, setWhole] = useKeptOpen(`rows:${id}`);
  const { columns, rows, total_rows: total } = result;
  const shown = isWhole ? rows : rows.slice(0, FIRST_ROWS);
  const own = useMemo(
    () => columns.map((_, column) => types[column] ?? typeOfColumn(rows.map((row) => row[column]))),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- they belong to the rows
    [columns, rows],
  );
  return (
    <div className="overflow-hidden rounded-card border border-line bg-sunken text-sm">
      <div className="flex h-8 items-center gap-2 border-b border-line pr-1 pl-3 text-muted">
        {title && <span className="min-w-0 truncate font-mono">{title}</span>}
        <span className="flex-1 tabular-nums">{t("card.rows_count", { count: total })}</span>
        <CopyButton text={() => writeCsv(result)} label={t("card.copy_csv")} />
      </div>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll */}
      <div tabIndex={0} className="max-h-90 overflow-auto -outline-offset-2">
        <table className="min-w-full text-left">
          <thead className="sticky top-0 bg-sunken">
            <tr>
              {columns.map((name, place) => (
                <th key={place} scope="col" className={cx(CELL, "font-semibold", sideOf(own[place]))}>
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((row, place) => (
              <tr key={place} className="border-t border-line">
                {columns.map((_, column) => (
                  <td key={column} className={cx(CELL, sideOf(own[column]))}>
                    <CliCell value={row[column]} type={own[column]!} />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {total === 0 && (
        <p className="border-t border-line px-3 py-1 text-muted">{t("richContent.noData", "暂无数据")}</p>
      )}
      {rows.length > shown.length ? (
        <button
          type="button"
          onClick={() => setWhole(true)}
          className="h-8 w-full border-t border-line text-muted -outline-offset-2 hover:bg-hover hover:text-foreground"
        >
          {t("richContent.cliExpandAll", "展开全部 {{total}} 行（当前显示前 {{shown}} 行）", {
            shown: shown.length,
            total: rows.length,
          })}
        </button>
      ) : (
        total > shown.length && (
          <p className="border-t border-line px-3 py-1 text-faint tabular-nums">
            {t("card.sql_result_truncated", { shown: shown.length, total })}
          </p>
        )
      )}
    </div>
  );
}

const CELL = "max-w-60 truncate px-3 py-1";
const sideOf = (type: CellType | undefined) => type === "number" && "text-right";
