import type { Doc, Map as SharedMap } from "yjs";
import type { BulkAnswer } from "#protocol/api/table.ts";
import { LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";

/** Whether the document has what a request has written into the table. */
export function hasArrived(
  document: Doc,
  { records, deleted_record_ids }: Pick<BulkAnswer, "records" | "deleted_record_ids">,
): boolean {
  const shared = document.getMap<Partial<SharedMap<unknown>> | undefined>(LIVE_RECORDS);
  return (
    deleted_record_ids.every((id) => !shared.has(id)) &&
    records.every(({ id, fields }) => {
      const record = shared.get(id);
      return (
        Object.entries(fields).every(
          ([fieldId, value]) => contentOf(record?.get?.(liveKey(fieldId))) === contentOf(value),
        ) && record !== undefined
      );
    })
  );
}

/** A value as text to compare, without addresses of files, which are made anew for each reader. */
const contentOf = (value: unknown) =>
  JSON.stringify(value, (key, part: unknown) => (key === "url" ? undefined : part));
