import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { LINK_FIELD, type LinkableRecord } from "#protocol/api/table.ts";
import { linksOne } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, LinkedRecord, TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { type CellWords, formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { LinkRecordPicker, type LinkRecord } from "#src/ui/linkRecords.tsx";
import { createLinkedRecord, openLinkedRecord, useRecordHost } from "../openRecord.ts";
import { LinkedRecordsTable } from "./linkedRecordsTable.tsx";

interface LinkFieldProps {
  tableId: string;
  /** The record's id; nothing for a new one. */
  recordId?: string | undefined;
  field: TableField;
  value: unknown;
  words: CellWords;
  disabled: boolean;
  onChange: (value: CellValue | null) => void;
}

/** The links of a record: what they lead to, and the way to choose others. */
export function LinkField({ tableId, recordId, field, value, words, disabled, onChange }: LinkFieldProps) {
  const host = useRecordHost();
  const [isPicking, setIsPicking] = useState(false);
  const links = listOf(value as CellValue) as readonly LinkedRecord[];
  const { columns, records } = useLinked(tableId, field, links);
  const save = (next: readonly LinkRecord[]) => onChange(storedLinks(next));
  const { foreignTableId } = field.options;
  return (
    <>
      <LinkedRecordsTable
        items={links.map((link) => ({ ...records.get(link.id), ...link }))}
        columns={columns}
        words={words}
        disabled={disabled}
        isSingleSelect={linksOne(field.options)}
        onAdd={() => setIsPicking(true)}
        onUnlink={(id) => save(links.filter((link) => link.id !== id))}
        {...(foreignTableId && {
          onOpenRecord: ({ id }: LinkRecord) => openLinkedRecord(host, foreignTableId, id),
        })}
      />
      {isPicking && (
        <LinkPicker
          tableId={tableId}
          recordId={recordId}
          field={field}
          selected={links}
          words={words}
          onConfirm={save}
          onClose={() => setIsPicking(false)}
        />
      )}
    </>
  );
}

interface LinkPickerProps extends Pick<LinkFieldProps, "tableId" | "recordId" | "field" | "words"> {
  selected: readonly LinkedRecord[];
  /** What the list begins with. */
  search?: string | undefined;
  onConfirm: (records: readonly LinkRecord[]) => void;
  onClose: () => void;
}

const PAGE = 50;

/** Chooses records of the other table, or makes one there. */
export function LinkPicker(props: LinkPickerProps) {
  const { tableId, recordId, field, selected, words, search: begun, onConfirm, onClose } = props;
  const host = useRecordHost();
  const { columns, isRead } = useLinked(tableId, field, []);
  const { foreignTableId } = field.options;
  const readable = ({ fields, ...record }: LinkableRecord): LinkRecord => ({
    ...record,
    fields: Object.fromEntries(
      columns.map((column) => [column.id, formatCellDisplayText(fields[column.id], column, words)]),
    ),
  });
  if (!isRead) return null;
  return (
    <LinkRecordPicker
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={field.name}
      initialSearch={begun}
      selected={selected}
      multiple={!linksOne(field.options)}
      displayColumns={columns.slice(0, 4)}
      previewFields={columns}
      loadRecords={({ search, page }) =>
        apiService
          .call(LINK_FIELD.LINKABLE_RECORDS(tableId, field.id), {
            query: {
              page,
              page_size: PAGE,
              ...(recordId && { exclude_record_id: recordId }),
              ...(search && { search }),
            },
          })
          .then(({ records, total }) => ({ records: records.map(readable), total }))
      }
      onConfirm={onConfirm}
      {...(foreignTableId && {
        onOpenRecord: ({ id }: LinkRecord) => openLinkedRecord(host, foreignTableId, id),
      })}
      {...(foreignTableId &&
        // none for who may not read that table, and none once it has been deleted for good
        columns.length > 0 && { onCreate: () => createLinkedRecord(host, foreignTableId) })}
    />
  );
}

/** What a cell keeps of the records that are chosen in a list. */
export function storedLinks(records: readonly LinkRecord[]): CellValue | null {
  const links = records.map(({ id, title }): LinkedRecord => ({ id, ...(title && { title }) }));
  return links.length > 0 ? links : null;
}

/** How many records are read at once: as many as fit into an address. */
const MOST_READ = 100;

/** What the other table says of these records. Whoever may not read it has their titles alone. */
function useLinked(tableId: string, field: TableField, links: readonly LinkedRecord[]) {
  const { visibleFieldIds } = field.options;
  const { data: columns = [], isPending } = useQuery({
    queryKey: ["link-columns", tableId, field.id, visibleFieldIds],
    async queryFn() {
      const { fields } = await apiService.call(LINK_FIELD.LINKABLE_FIELDS(tableId, field.id));
      const chosen = Array.isArray(visibleFieldIds) ? visibleFieldIds : undefined;
      // the links back lead to where one is already
      const others = fields.filter(
        ({ id, is_primary }) =>
          !is_primary && (chosen ? chosen.includes(id) : id !== field.options.symmetricFieldId),
      );
      return [...fields.filter(({ is_primary }) => is_primary), ...others];
    },
  });
  const ids = links.slice(0, MOST_READ).map(({ id }) => id);
  const { data: records = NONE } = useQuery({
    queryKey: ["linked-records", tableId, field.id, ids],
    async queryFn() {
      const query = { only_selected: true, selected_record_ids: ids.join(","), page_size: MOST_READ };
      const found = await apiService.call(LINK_FIELD.LINKABLE_RECORDS(tableId, field.id), { query });
      return new Map(found.records.map((record): [string, LinkRecord] => [record.id, record]));
    },
    enabled: ids.length > 0,
    // a row that was just added or taken away leaves the others as they are
    placeholderData: (before) => before,
  });
  return { columns, records, isRead: !isPending };
}

const NONE: ReadonlyMap<string, LinkRecord> = new Map();
