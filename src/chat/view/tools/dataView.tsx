/*
 * Reads a program's words as JSON and shows the outcome as a table, as fields, or as both.
 * readData lets through a list of records or one record that isn't empty; its null means that the
 * words aren't such data. DataView then asks tableOf for a table of the whole, and failing that
 * looks for one among the fields. RecordFields draws what is left, with the cells that dataCell
 * provides.
 */
import { useTranslation } from "react-i18next";
import { isRecord } from "#src/bridge/values.ts";
import { CliCell, typeOfColumn } from "./dataCell.tsx";
import { cellText, tableOf } from "./recordResults.ts";
import { ResultTable } from "./resultTable.tsx";

/** Programs answer with data: records as a table, one by its fields. Nothing for data of another form. */
export function readData(words: string): object | null {
  // Plain words, and JSON such as 7 or "a", stop here without being parsed.
  if (!/^\s*[[{]/.test(words)) return null;
  try {
    const data: unknown = JSON.parse(words);
    // One entry that isn't a record rules out the whole list, and so does an empty list, of which
    // every() alone would be true.
    const isList = Array.isArray(data) && data.length > 0 && data.every(isRecord);
    return isList || (isRecord(data) && Object.keys(data).length > 0) ? (data as object) : null;
  } catch {
    return null;
  }
}

export function DataView({ id, data }: { id: string; data: object }) {
  const table = tableOf(data);
  if (table) return <ResultTable id={id} result={table} />;
  // what stands around a list says less than the list
  const [name, list] = Object.entries(data).find(([, value]) => tableOf(value) !== null) ?? [];
  // A second list stays among the fields. If no table was found, name is undefined and nothing is
  // left out.
  const rest = Object.entries(data).filter(([field]) => field !== name);
  return (
    <div className="flex flex-col gap-1.5">
      {name !== undefined && <ResultTable id={id} result={tableOf(list)!} title={name} />}
      {rest.length > 0 && <RecordFields record={Object.fromEntries(rest)} />}
    </div>
  );
}

/** One record, field by field. */
export function RecordFields({ record }: { record: Readonly<Record<string, unknown>> }) {
  const { t } = useTranslation("chat");
  const fields = Object.entries(record);
  if (fields.length === 0)
    return <p className="ml-6 text-muted">{t("richContent.cliEmptyObject", "空对象")}</p>;
  // A value that isn't a list is typed as a column of one, so a lone number or time looks as it
  // would in a table.
  return (
    <dl className="ml-6 grid grid-cols-[fit-content(12rem)_1fr] gap-x-3 gap-y-1">
      {fields.map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="truncate text-muted" title={name}>
            {name}
          </dt>
          <dd className="max-h-30 overflow-y-auto [overflow-wrap:anywhere] whitespace-pre-wrap">
            {Array.isArray(value) ? (
              value.map(cellText).join(", ") || "—"
            ) : (
              <CliCell value={value} type={typeOfColumn([value])} />
            )}
          </dd>
        </div>
      ))}
    </dl>
  );
}
