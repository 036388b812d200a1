import { useTranslation } from "react-i18next";
import { CopyButton } from "#src/ui/copy.tsx";
import { cellText, type SqlResult, writeCsv } from "./recordResults.ts";

/** As many rows as show what the others are like; all are copied. */
const SHOWN_ROWS = 10;

/** Rows of data, to look at. */
export function ResultTable({ result }: { result: SqlResult }) {
  const { t } = useTranslation("chat");
  const { columns, rows, total_rows: total } = result;
  const shown = rows.slice(0, SHOWN_ROWS);
  return (
    <div className="overflow-hidden rounded-card border border-line bg-sunken text-sm">
      <div className="flex h-8 items-center border-b border-line pr-1 pl-3 text-muted">
        <span className="flex-1 tabular-nums">{t("card.rows_count", { count: total })}</span>
        <CopyButton text={() => writeCsv(result)} label={t("card.copy_csv")} />
      </div>
      <div className="overflow-x-auto">
        <table className="min-w-full text-left">
          <thead>
            <tr>
              {columns.map((name, place) => (
                <th key={place} scope="col" className={`${CELL} font-semibold`}>
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((row, place) => (
              <tr key={place} className="border-t border-line">
                {columns.map((_, column) => (
                  <Cell key={column} value={row[column]} />
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {total > shown.length && (
        <p className="border-t border-line px-3 py-1 text-faint tabular-nums">
          {t("card.sql_result_truncated", { shown: shown.length, total })}
        </p>
      )}
    </div>
  );
}

const CELL = "max-w-40 truncate px-3 py-1";

function Cell({ value }: { value: unknown }) {
  if (value === null || value === undefined) return <td className={`${CELL} text-faint`}>null</td>;
  const words = cellText(value);
  return (
    <td title={words} className={CELL}>
      {words}
    </td>
  );
}
