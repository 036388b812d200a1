/*
 * Shows what a call would do to a table before somebody allows it: records to write, fields to
 * make, or the filters that pick records to change. RecordsPreview loads the table's fields and
 * hands them down, either to one table for all records or to a list whose rows each load their
 * record to set old beside new. The guards areFields and areFilters narrow unknown arguments to
 * what the other two previews take. Names and values pass through withoutDisguise before they
 * reach the page.
 */
import { useQuery } from "@tanstack/react-query";
import { ArrowRight } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { FIELD, RECORD } from "#protocol/api/table.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { FIELD_TYPES, type FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { withoutDisguise } from "./plainText.ts";
import { type Column, columnsOf, wantedText } from "./proposedCells.ts";
import type { ProposedRecord } from "./proposedRecords.ts";
import { useResourceName } from "./resourceLabel.tsx";

/** How many records show at first: so many are read at a glance; the others show on a press. */
const FIRST_RECORDS = 8;

/** Has a table read anew for each question, as an earlier one may have changed it. */
const AS_IT_IS_NOW = { gcTime: 0, staleTime: 0 } as const;

interface RecordsPreviewProps {
  /** The table of the records; missing for one that would only be made. */
  tableId: string | undefined;
  records: readonly ProposedRecord[];
}

/** Each record by its title, with what stands in it now and what would. */
export function RecordsPreview({ tableId, records }: RecordsPreviewProps) {
  const { t } = useTranslation("chat");
  const [isWhole, setWhole] = useState(false);
  // Until the fields arrive, or without a table, the list is empty: names then show as the agent
  // wrote them, and values are worded without a field.
  const { data: fields = [] } = useQuery({
    queryKey: ["approval-fields", tableId],
    // The assertion holds because the query isn't enabled without a tableId.
    queryFn: async () => (await apiService.call(FIELD.LIST(tableId!))).fields,
    enabled: tableId !== undefined,
    ...AS_IT_IS_NOW,
  });
  // Of 20 records 8 show, and the button offers all 20; after the press both lengths are equal and
  // the button goes. With 8 or fewer it doesn't appear at all.
  const shown = isWhole ? records : records.slice(0, FIRST_RECORDS);
  // Sits on the outer element, which both layouts share, so the measured box stays the same when
  // one gives way to the other.
  const box = useRef<HTMLDivElement>(null);
  const { width } = useElementSize(box);
  // Judged by all records rather than those shown, so that a press on the button doesn't in itself
  // change which layout fits.
  const columns = columnsOf(records, width);
  return (
    <div ref={box}>
      {columns ? (
        <NewRecords columns={columns} records={shown} fields={fields} />
      ) : (
        <ol className="mt-1.5 divide-y divide-line rounded-control border border-line bg-sunken">
          {shown.map((record, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the call stays as it is
            <li key={index} className="px-2.5 py-1.5 text-sm">
              <RecordPreview record={record} fields={fields} />
            </li>
          ))}
        </ol>
      )}
      {records.length > shown.length && (
        <Button variant="link" size="small" className="-ml-2" onClick={() => setWhole(true)}>
          {t("approval.allRecords", "显示全部 {{count}} 条记录", { count: records.length })}
        </Button>
      )}
    </div>
  );
}

/**
 * One row for each record, with no value from before: nothing is loaded here. A record that lacks
 * a column's value still gets its cell, worded from undefined, so the columns stay aligned.
 */
function NewRecords({
  columns,
  records,
  fields,
}: {
  columns: readonly Column[];
  records: readonly ProposedRecord[];
  fields: readonly TableField[];
}) {
  // A proposal may call a field by name or by id. The heading then shows the field's own name, or
  // the given one if nothing matches.
  const fieldOf = (name: string) => fields.find((one) => one.name === name || one.id === name);
  const cell = "px-2.5 py-1 text-left align-top [overflow-wrap:anywhere]";
  return (
    <div className="mt-1.5 overflow-hidden rounded-control border border-line bg-sunken">
      <table className="w-full text-sm">
        <thead className="text-muted">
          <tr>
            {columns.map(({ name, minWidth }) => (
              <th key={name} className={`${cell} font-normal`} style={{ minWidth }}>
                {withoutDisguise(fieldOf(name)?.name ?? name)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {records.map(({ values }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the call stays as it is
            <tr key={index} className="border-t border-line">
              {columns.map(({ name }) => (
                <td key={name} className={cell}>
                  {withoutDisguise(wantedText(fieldOf(name), values?.[name]))}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Without an id there is no record to compare with, so nothing is loaded and neither a title nor
 * old values show. With an id but no values, the title stands alone.
 */
function RecordPreview({ record: { id, values }, fields }: { record: ProposedRecord; fields: TableField[] }) {
  const { t } = useTranslation("chat");
  const { data: before, isLoading } = useQuery({
    queryKey: ["approval-record", id],
    queryFn: () => apiService.call(RECORD.DETAIL(id!)),
    enabled: id !== undefined,
    ...AS_IT_IS_NOW,
  });
  const primary = fields.find((field) => field.is_primary);
  // Stays undefined until both the fields and the record are there. Without a title the heading
  // shows "…" while the record loads, the text for an untitled one once it is there, and the bare
  // id if loading failed.
  const title = primary && before && cellText(primary, before.fields[primary.id]);
  return (
    <>
      {id !== undefined && (
        <p className="font-semibold [overflow-wrap:anywhere]">
          {withoutDisguise(
            title || (isLoading ? "…" : before ? t("approval.untitledRecord", "未命名记录") : id),
          )}
        </p>
      )}
      {values && (
        <dl className="grid grid-cols-[minmax(0,auto)_minmax(0,1fr)] gap-x-3">
          {Object.entries(values).map(([name, value]) => {
            // Matched by name or id, but the old value below is read by field.id, as the loaded
            // record keys its cells by id.
            const field = fields.find((one) => one.name === name || one.id === name);
            // of people a record only knows their ids
            const isNamed = field && field.field_type !== "user";
            // Empty for an unknown field, for people, and before the record is there; then no
            // struck text and no arrow show. If "No" becomes "Yes", the row reads No struck
            // through, an arrow, Yes; a new value without any text shows as emptied.
            const old = isNamed && before ? cellText(field, before.fields[field.id]) : "";
            return (
              <div key={name} className="contents">
                <dt className="max-w-32 [overflow-wrap:anywhere] text-muted">
                  {withoutDisguise(field?.name ?? name)}
                </dt>
                <dd className="[overflow-wrap:anywhere] whitespace-pre-wrap">
                  {old && (
                    <>
                      <del className="text-muted">{withoutDisguise(old)}</del>
                      <ArrowRight size={12} aria-hidden className="mx-1 inline text-faint" />
                    </>
                  )}
                  {withoutDisguise(wantedText(field, value)) || (
                    <span className="text-muted">{t("approval.emptied", "清空")}</span>
                  )}
                </dd>
              </div>
            );
          })}
        </dl>
      )}
    </>
  );
}

/** "Shop Text", "Paid Select: Yes, No". */
export const FieldsPreview = ({ fields }: { fields: readonly Record<string, unknown>[] }) => (
  <ul>
    {fields.map((field, index) => (
      // oxlint-disable-next-line react/no-array-index-key -- the call stays as it is
      <FieldPreview key={index} field={field} />
    ))}
  </ul>
);

function FieldPreview({ field }: { field: Record<string, unknown> }) {
  const { t } = useTranslation(["chat", "field"]);
  // What is taken out by name gets its own wording below. Whatever stays in rest is listed as text
  // or JSON, so that a property unknown here is still seen by whoever decides.
  const { name, type, choices, link_to, with_time, multiple, ...rest } = field;
  // Hooks can't be called on a condition, so a field without a link passes "": that asks nothing
  // and comes back as "", which is left out below.
  const linked = useResourceName(text(link_to) ?? "", TABLE);
  // A date with with_time true is named as datetime. The cast proves nothing; the next line tests
  // the type and shows an unknown one as it was written.
  const known = type === "date" && with_time === true ? "datetime" : (type as FieldType);
  const kind = known === "datetime" || FIELD_TYPES.includes(known) ? t(`field:types.${known}`) : String(type);
  // The order is the order on screen: linked table, several people, choices, the rest. Choices Yes
  // and No of a select give "Select: Yes, No"; with nothing here the kind stands alone.
  const more = [
    ...(linked ? [linked] : []),
    ...(multiple === true ? [t("field:contextMenu.severalPeople", "可选择多人")] : []),
    ...(Array.isArray(choices) ? choices.map(String) : []),
    ...Object.values(rest).map((value) => text(value) ?? JSON.stringify(value)),
  ];
  return (
    <li>
      {withoutDisguise(String(name))}{" "}
      <span className="text-muted">
        {withoutDisguise(more.length > 0 ? labelled(kind, listed(more)) : kind)}
      </span>
    </li>
  );
}

/**
 * May stand below the component that uses it, as that reads it on rendering, when the module has
 * long been evaluated.
 */
const TABLE = ["table"] as const;

/**
 * Checks no more than that each entry has a string as its name; the type may be anything, hence
 * the String() calls above. An empty list passes.
 */
export const areFields = (value: unknown): value is Record<string, unknown>[] =>
  Array.isArray(value) && value.every((one) => isRecord(one) && typeof one["name"] === "string");

interface FiltersPreviewProps {
  filters: readonly Record<string, unknown>[];
  /**
   * True where one matching condition is enough, false where all must match.
   */
  isAny: boolean;
  /** Begins with their number; with a false one the server changes nothing. */
  token: string;
}

/** Which records would change: "Paid equals No". */
export function FiltersPreview({ filters, isAny, token }: FiltersPreviewProps) {
  const { t, i18n } = useTranslation(["chat", "view"]);
  // Takes the digits at the start and ignores what follows: "12-x" gives 12. Without digits there
  // it is NaN, for which the comparison below is false, so no number shows; 0 does show.
  const count = Number.parseInt(token, 10);
  return (
    <div className="mt-1 text-sm">
      <p className="text-muted">
        {isAny
          ? t("approval.matchingAny", "满足以下任一条件的记录")
          : t("approval.matchingAll", "满足以下条件的记录")}
        {count >= 0 && <b className="ml-1.5 text-foreground">{count.toLocaleString(i18n.language)}</b>}
      </p>
      <ul className="[overflow-wrap:anywhere]">
        {filters.map(({ field, operator, value }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- the call stays as it is
          <li key={index}>
            {withoutDisguise(String(field))}{" "}
            <span className="text-muted">{operatorName(String(operator), t)}</span>{" "}
            {withoutDisguise(wantedText(undefined, value))}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Each key is an operator as it stands in a filter; one without an entry is shown as written.
 */
const OPERATORS: Readonly<Record<string, TextKey>> = {
  contains: "view:operators.common.contains",
  not_contains: "view:operators.common.not_contains",
  equals: "view:operators.common.equals",
  not_equals: "view:operators.common.not_equals",
  is: "view:operators.common.is",
  is_empty: "view:operators.common.is_empty",
  is_not_empty: "view:operators.common.is_not_empty",
  greater_than: "view:operators.number.greater_than",
  greater_than_or_equals: "view:operators.number.greater_than_or_equals",
  less_than: "view:operators.number.less_than",
  less_than_or_equals: "view:operators.number.less_than_or_equals",
};

/**
 * A plain lookup would also find inherited members: for "constructor" it would hand t a function
 * in place of a key.
 */
const operatorName = (operator: string, t: (key: TextKey) => string) =>
  Object.hasOwn(OPERATORS, operator) ? t(OPERATORS[operator]!) : withoutDisguise(operator);

/**
 * Only the operator must be a string. Field and value stay unchecked, so the preview turns them
 * into text itself.
 */
export const areFilters = (value: unknown): value is Record<string, unknown>[] =>
  Array.isArray(value) && value.every((one) => isRecord(one) && typeof one["operator"] === "string");
