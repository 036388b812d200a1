import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { newId } from "#protocol/ids.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { cellsOfNewRecord } from "#src/tables/data/cellsOfNewRecord.ts";
import { createDraft, createRecords, dropDraft, editCells, leaveDraft } from "#src/tables/data/changes.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { NewRecord, RecordPlace, TableSession, TableSurface } from "#src/tables/data/types.ts";
import { foldGroups } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";
import { tellHiddenRecord } from "./hiddenRecord.ts";
import { mayHideNewRecord, placeInGroup } from "./rowCommands.ts";

interface NewRowsOptions {
  fields: readonly TableField[];
  /** Whether rows stand in their own order; false where their values place them. */
  isInOrder: boolean;
  /** Gives a record the keyboard as soon as it has a row. */
  show: (id: string, fieldId?: string) => void;
}

const DOUBLE_CLICK_MS = 500;

/** Rows in which people begin new records. */
export function useNewRows({ fields, isInOrder, show }: NewRowsOptions) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { session, rows } = surface;
  const mayWrite = useTable(({ rights }) => rights.records);
  /** The new record that the view might hide: it stays in sight until the person leaves it. */
  const [draft, setDraft] = useState<{ id: string; place: RecordPlace | undefined } | null>(null);
  /** The row in which a list goes on behind the last one. It counts once something is written there. */
  const below = useRef<{ id: string; step: string; cellCount: number } | null>(null);

  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
    return () => void (isThere.current = false);
  }, []);

  const last = useRef<{ id: string; cellCount: number; at: number } | null>(null);

  function sendDraft() {
    if (!draft) return;
    setDraft(null);
    leaveDraft(session, draft.id);
  }

  /** Begins a new record that waits until the person leaves it. */
  function beginDraft(record: NewRecord, place: RecordPlace | undefined) {
    setDraft({ id: record.id, place });
    const made = createDraft(session, record, place);
    tellChange(made);
    void made
      .then(({ records }) => records.length > 0 && tellHiddenRecord(surface, record.id, show))
      .catch(() => undefined);
  }

  /** Drops the new record. What was written there comes back by undo. */
  function cancelDraft() {
    if (!draft) return;
    const { id, place } = draft;
    const fields = session.pending.isBlank(id) ? undefined : session.records.get(id)?.fields;
    setDraft(null);
    dropDraft(session, id);
    if (!fields) return;
    const bringBack = () => {
      notice.dismiss();
      session.holdStep(null);
      beginDraft({ id, fields: {} }, place);
      const cells = Object.entries(fields).map(([fieldId, value]) => ({ recordId: id, fieldId, value }));
      void editCells(session, cells);
      if (isThere.current) show(id);
      else leaveDraft(session, id);
    };
    const notice = toast({
      title: t("record.draftDropped", "新记录未添加"),
      action: { label: t("toolbar.undo", "撤销"), onClick: bringBack },
    });
    session.holdStep(bringBack);
  }

  function add(at?: RecordPlace) {
    const before = last.current;
    const isUntouched = before && countCells(session, before.id) === before.cellCount;
    // a double click means one row, too
    if (!mayWrite || (isUntouched && performance.now() - before.at < DOUBLE_CLICK_MS)) return;
    sendDraft();
    const id = newId();
    const record = { id, fields: cellsOfNewRecord(surface, at?.groupValues) };
    last.current = { id, cellCount: Object.keys(record.fields).length, at: performance.now() };
    const place = at ?? placeInGroup(surface, record.fields);
    const isHeldBack = mayHideNewRecord(surface, record.fields);
    if (place?.groupValues) unfoldGroup(surface, place.groupValues, isHeldBack);
    if (isHeldBack) beginDraft(record, place);
    else tellChange(createRecords(session, [record], place));
    show(id);
  }

  const leaveBelow = () => {
    if (below.current) leaveDraft(session, below.current.id);
    below.current = null;
  };
  useEffect(() => {
    if (below.current && countCells(session, below.current.id) > below.current.cellCount) leaveBelow();
  });
  const leaveAtEnd = useEffectEvent(leaveBelow);
  // the row goes with the grid, and with the right to write there
  useEffect(() => (mayWrite ? () => leaveAtEnd() : undefined), [mayWrite]);

  /**
   * Goes on in a row below; false where the list doesn't: nothing was written in its last row, or a new one might stand
   * elsewhere.
   */
  function writeBelow(column: number): boolean {
    const cells = cellsOfNewRecord(surface);
    const last = rows.idAt(rows.count - 1);
    const cellCount = Object.keys(cells).length;
    if (!isInOrder || rows.tree || mayHideNewRecord(surface, cells)) return false;
    if (!last || countCells(session, last) <= cellCount) return false;
    leaveBelow();
    const [id, step] = [newId(), newId()];
    below.current = { id, step, cellCount };
    tellChange(createDraft(session, { id, fields: cells }, undefined, step));
    show(id, fields[column]?.id);
    return true;
  }

  return {
    add,
    writeBelow,
    /** The one behind the last row, if somebody is there. */
    below,
    draftRow: draft ? rows.indexOf(draft.id) : undefined,
    sendDraft,
    cancelDraft,
    /**
     * Sends a new record as soon as somebody asks for more than its cells: they are done with the row's first words.
     */
    sendFor(recordId: string | undefined) {
      if (recordId && recordId === draft?.id && !session.pending.isBlank(recordId)) sendDraft();
    },
    /** The keyboard is at this record now, or at none; `isOnWay` to one that has no row yet. */
    leaveFor(recordId: string | undefined, isOnWay: boolean) {
      if (recordId && recordId !== draft?.id) sendDraft();
      if (recordId !== below.current?.id && !isOnWay) leaveBelow();
    },
  };
}

type GroupValues = NonNullable<RecordPlace["groupValues"]>;

/** Opens the group of a new row: nobody can write into one that doesn't show. */
function unfoldGroup(surface: TableSurface, values: GroupValues, isHeldBack: boolean): void {
  const { groups } = surface.rows;
  if (!groups) return;
  const ids = groups.fields.map(({ field_id }) => field_id);
  const pathsOf = (wanted: GroupValues) =>
    ids.map((_, depth) => groupPath(ids.slice(0, depth + 1).map((id) => wanted[id])));
  const own = pathsOf(values);
  // the first record of a group has that only when it is saved, and stands in the last one until then
  const isInLast = isHeldBack && !groups.nodes.some(({ path }) => path === own.at(-1));
  const open = isInLast ? pathsOf(groups.nodes.at(-1)?.values ?? {}) : own;
  const { folded } = surface.store.getState();
  if (open.some((path) => folded.includes(path)))
    foldGroups(
      surface,
      folded.filter((path) => !open.includes(path)),
    );
}

const countCells = ({ records }: TableSession, id: string) =>
  Object.keys(records.get(id)?.fields ?? {}).length;
