/*
 * Joins one table's data to the canvas grid. On each render it derives the shown fields from the
 * view, bundles them with the surface as `place`, and builds the `GridProps` through which the
 * grid asks for cells by column and row and reports what people do. Those callbacks turn positions
 * into field and record ids before they write, open an overlay or change the view. Refs carry what
 * must outlast a render without causing one: the holds that keep rows still, and the record
 * awaiting focus. Changes to rows come back through subscriptions that redraw or tell the grid
 * which records changed.
 */
import {
  type CSSProperties,
  type Ref,
  use,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { AttachmentReference, TableField, TableRecord } from "#protocol/tables/model.ts";
import { tryOpenPreviewableDirectUrl } from "#src/files/openPreview.ts";
import { failureText } from "#src/services/failureText.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { markScrollActivity } from "#src/tables/data/diagnostics.ts";
import {
  resolveColumnWidth,
  layoutInOrder,
  mergeVisibleFieldOrder,
  orderFieldsByColumnMeta,
  resolveDisplayedFields,
} from "#src/tables/data/fieldLayout.ts";
import { useTableAppearance } from "#src/tables/data/keptViews.ts";
import { broadcastCellFocus } from "#src/tables/data/presence.ts";
import { countRecords } from "#src/tables/data/rowCount.ts";
import { useShownView, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { FoundCells } from "#src/tables/data/search.ts";
import { tableFontVariables } from "#src/tables/data/tableAppearance.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import {
  changeColumn,
  changeLayout,
  howViewChanges,
  toggleGroupCollapse,
  toggleTreeRecordExpanded,
} from "#src/tables/data/views.ts";
import { useRecordCommentCounts } from "#src/tables/records/commentCounts.tsx";
import {
  carriesFiles,
  filesComingTo,
  followComingFiles,
  putFilesInto,
} from "#src/tables/records/cellFiles.ts";
import { isFirstLed, openLedRecord, openLinkedRecord, openRecord } from "#src/tables/records/openRecord.ts";
import { useFieldSettingsPanel } from "#src/tables/panels/panelsStore.ts";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { toast } from "#src/ui/toast.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { readCanvasTheme } from "../engine/theme.ts";
import { ROW_HEIGHT } from "../engine/sizes.ts";
import type { Box, CellAddress, GridCell, GridHandle, GridProps, SelectionValue } from "../engine/types.ts";
import { MOST_FOLLOWED_ROWS } from "../input/core.ts";
import { Grid } from "../input/grid.tsx";
import { withFiles } from "./cellContent.ts";
import { cellEditor } from "./cellEditor.ts";
import { clearSelection, copySelection, pasteOver } from "./clipboard/clipboard.ts";
import { fillSelection } from "./fillSelection.ts";
import type { GridPlace } from "./gridPlace.ts";
import { recordAt } from "./gridPlace.ts";
import { groupCollection, groupPoints } from "./groups.ts";
import { GridOverlay, type OpenOverlay } from "./gridOverlay.tsx";
import { moveRows } from "./moveRows.ts";
import { countRows, selectedFields, selectedRows } from "./selectedCells.ts";
import { tellHiddenRecord } from "./hiddenRecord.ts";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { insertSubRecord, mayHaveSubRecords, tellTooDeep } from "./subRecords.ts";
import { useCellScene } from "./useCellScene.ts";
import { useCellWriting } from "./useCellWriting.ts";
import { useHeldRow } from "./useHeldRow.ts";
import { useNewRows } from "./useNewRows.ts";
import { useStatistics } from "./useStatistics.ts";

/**
 * What a parent may ask of the body through its ref; the toolbar uses it without knowing the grid.
 */
export interface GridViewBodyHandle {
  addRow(): void;
  /** The columns and rows as they show now. */
  place(): GridPlace;
  open(overlay: OpenOverlay): void;
}

interface GridViewBodyProps {
  ref?: Ref<GridViewBodyHandle>;
  /** The record that gets the keyboard, wherever it stands. */
  recordId?: string | undefined;
  /** Another value each time that a link leads to the table. */
  openedAt?: string | undefined;
  /** The cells that the search has found. */
  found: FoundCells | null;
  onSelectionChanged?: (selection: SelectionValue) => void;
}

/**
 * Stands in for a cell whose record or field can't be found at that position. It is readonly, as
 * there is no record to write to.
 */
const LOADING: GridCell = { type: "Text", data: "", displayData: "", readonly: true };
/**
 * One shared empty set, so that passing "nothing" doesn't hand the grid a new object on each
 * render.
 */
const NONE: ReadonlySet<never> = new Set<never>();

/** Brings the table's rows and fields to the grid, and what people do there back to the table. */
export function GridViewBody({ ref, recordId, openedAt, found, onSelectionChanged }: GridViewBodyProps) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { session, rows } = surface;
  const panel = useFieldSettingsPanel();
  const view = useShownView();
  const allFields = useTable((state) => state.fields);
  const rights = useTable((state) => state.rights);
  const people = useTable((state) => state.people);
  // The values of these two calls are dropped on purpose: they are here to render again when
  // groups are folded or tree rows opened, as both change what stands in which row.
  useSurface((state) => state.folded);
  useSurface((state) => state.openRows);
  const comments = useRecordCommentCounts();
  const openLink = use(LinkContext);
  const { scene, people: members, personNamed, contentOf } = useCellScene();
  const isDark = useIsDark();
  const grid = useRef<GridHandle>(null);
  const box = useRef<HTMLDivElement>(null);
  const [overlay, setOverlay] = useState<OpenOverlay | null>(null);
  // The width during a drag. It goes before the view's width in `columns` and is cleared when the
  // drag ends, so that the view is changed once and not at each movement.
  const [resized, setResized] = useState<{ fieldId: string; width: number } | null>(null);
  const [theme, setTheme] = useState(() => readCanvasTheme(isDark ? "dark" : "light"));
  /** The description of the field whose sign is under the pointer. */
  const [description, setDescription] = useState<{ text: string; at: Box } | null>(null);
  /** Rows stay where they are while a cell is edited, or the pointer drags something. */
  const hold = useRef<(() => void) | null>(null);
  // Apart from `hold`, because pressing and editing can overlap: ending one must not release the
  // rows that the other still needs.
  const pressHold = useRef<(() => void) | null>(null);
  /** Keeps the chosen rows, as nobody follows thousands of them one by one. */
  const chosenHold = useRef<(() => void) | null>(null);
  // A hold outlives the render that took it, so whatever is still held is released on unmount.
  // Otherwise the rows, which belong to the surface and not to this component, would stay held.
  useEffect(
    () => () => {
      hold.current?.();
      pressHold.current?.();
      chosenHold.current?.();
    },
    [],
  );
  // Reduced to a boolean so that going from the record menu to the delete dialog leaves the
  // effect's dependency unchanged: the same hold lasts through both, with no gap in which rows
  // could move.
  const concernsRows = overlay?.kind === "recordMenu" || overlay?.kind === "deleteRecords";
  // what others do meanwhile would have it act on other records
  useEffect(() => (concernsRows ? rows.hold() : undefined), [rows, concernsRows]);
  // whoever looks at something else is no longer in a cell
  useEffect(() => () => broadcastCellFocus(surface, null), [surface]);
  /** A record that shall have the keyboard as soon as it has a row. */
  const awaited = useRef<{ id: string; fieldId?: string | undefined } | null>(null);

  // The count itself is never read. Raising it forces a render, in which `place` and the callbacks
  // are built anew from the current rows.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => rows.subscribe(redraw), [rows]);
  useEffect(() => session.pending.subscribe(redraw), [session]);
  // Changed records go straight to the grid by id, without rendering this component.
  useEffect(() => session.records.subscribe((ids) => grid.current?.changed(ids)), [session]);
  useEffect(() => followComingFiles(() => grid.current?.changed(NONE)), []);
  const appearance = useTableAppearance(session.tableId);
  // the look has changed on the page by now
  useEffect(() => setTheme(readCanvasTheme(isDark ? "dark" : "light", box.current!)), [isDark, appearance]);

  // The grid's column numbers are indexes into this list, not into `allFields`. Each callback that
  // gets a column must look it up here, and hidden fields have no number.
  const fields = useMemo(() => (view ? resolveDisplayedFields(allFields, view) : []), [allFields, view]);
  const place: GridPlace = { surface, fields, contentOf, personNamed };
  const howChanged = howViewChanges(surface);
  // While layout changes would only be a draft, columns can't be dragged, resized or frozen, and
  // the statistic menu stays shut.
  const mayLayOut = howChanged !== "draft";
  /** Whether rows stand in their own order; elsewhere their values place them. */
  const isInOrder = !rows.groups && view?.sorts.length === 0;
  const warn = (error: unknown) =>
    toast.error(failureText(error, t("view:changeFailed", "视图更改失败，请稍后重试")));
  const statistics = useStatistics(fields, view, scene.language);

  // Has no dependency list on purpose: it runs after each render until the awaited record has a
  // row. A new record may get its row only some renders later, and `rows.subscribe(redraw)` brings
  // those renders about.
  useEffect(() => {
    const wanted = awaited.current;
    if (!wanted || rows.indexOf(wanted.id) === undefined) return;
    // Cleared before `reveal`, so that the effect acts once per request and an
    // `onActiveCellChanged` that follows no longer finds a record awaited.
    awaited.current = null;
    grid.current?.reveal(wanted.id, wanted.fieldId ?? fields[0]?.id);
    if (mayTakeFocus()) grid.current?.focus();
  });
  // Only notes the wish and asks for a render; the effect above does the rest, at once or when the
  // row arrives. A second call before then replaces the first.
  const show = (id: string, fieldId?: string) => {
    awaited.current = { id, fieldId };
    redraw();
  };

  // An effect event, so that the effect below can use the latest `show` without running again
  // whenever that function is made anew. A record without a row in this view is opened by itself
  // instead.
  const showLinked = useEffectEvent((id: string) => {
    void rows.find(id).then((row) => (row === null ? openLedRecord(surface, id) : show(id)));
  });
  const isRead = useSurface(({ status }) => status === "ready");
  // Waits until the rows are read, as a record's row can't be looked up sensibly before.
  // `isFirstLed` is asked last, only when the other conditions hold.
  useEffect(() => {
    if (recordId && isRead && isFirstLed(surface, recordId, openedAt)) showLinked(recordId);
  }, [surface, recordId, openedAt, isRead]);

  // The keys have the form `recordId-fieldId`, the same as the `cellId` of collaborators below.
  // Without a search the set is empty.
  const searchHits = useMemo(
    () => new Set(found?.hits.map((hit) => `${hit.id}-${hit.field_id}`)),
    [found?.hits],
  );
  const hit = found?.hits[found.current];
  const showHit = useEffectEvent(() => {
    if (!hit) return;
    // the focus stays with the words
    void rows.find(hit.id).then((row) => row !== null && grid.current?.reveal(hit.id, hit.field_id));
  });
  // Depends on `led` and not on the hits, so that hits which merely change don't scroll the grid
  // away from where somebody is reading.
  useEffect(() => showHit(), [found?.led]);

  // ---- Records

  const newRows = useNewRows({ fields, isInOrder, show });
  const writing = useCellWriting(fields);
  const heldRow = useHeldRow();

  // Opens the overlay for values that aren't edited in the cell itself. `typed` becomes the first
  // search words for links; for files it is ignored.
  const openCell = (record: TableRecord, field: TableField, typed = "") =>
    setOverlay(
      field.field_type === "link"
        ? { kind: "links", recordId: record.id, field, search: typed }
        : { kind: "files", recordId: record.id, field },
    );

  // What `id` means depends on the field: the address itself for a url, the reference id for an
  // attachment, the record's id for a link.
  const openPart = ([column, row]: CellAddress, id: string) => {
    const field = fields[column];
    const record = recordAt(place, row);
    if (!field || !record) return;
    if (field.field_type === "url") {
      const url = normalizeOpenableUrl(id);
      if (url) openLink(url);
    } else if (field.field_type === "attachment") {
      const files = listOf(record.fields[field.id]) as AttachmentReference[];
      // When no file has this reference, the empty object leaves `url` as "", and the cell's file
      // overlay opens instead. The same happens when the file can't be previewed directly.
      const { url = "", name, mime_type, file_id, size } = files.find((one) => one.reference_id === id) ?? {};
      const facts = { filename: name, mimeType: mime_type, fileId: file_id, size };
      if (!url || !tryOpenPreviewableDirectUrl(url, facts)) openCell(record, field);
    } else if (field.field_type === "link" && field.options.foreignTableId)
      openLinkedRecord(surface, field.options.foreignTableId, id);
  };

  // ---- Columns

  const setWidth = (column: number, width: number, isDone: boolean) => {
    // Called throughout a drag. Until `isDone` only the local width changes, which redraws the
    // column; the last call clears it and writes the width to the view.
    const field = fields[column];
    if (!field || !view) return;
    setResized(isDone ? null : { fieldId: field.id, width });
    if (!isDone) return;
    void changeColumn(surface, field.id, { width }).catch(warn);
  };

  // `dropIndex` counts the columns as they stood before the move. With A, B, C, D shown, moving
  // [0, 1] to index 3 leaves C, D; two moved columns stood before the drop, so they go in at 3 - 2
  // = 1, giving C, A, B, D.
  const moveColumns = (moved: readonly number[], dropIndex: number) => {
    if (!view) return;
    const visible = fields.map(({ id }) => id);
    const taken = moved.map((column) => visible[column]!);
    const left = visible.filter((id) => !taken.includes(id));
    const before = moved.filter((column) => column < dropIndex).length;
    // Holds the hidden fields too. The new order of the visible ones is merged into it, as the
    // view's order would otherwise be written without the hidden ones.
    const order = orderFieldsByColumnMeta(allFields, view).map(({ id }) => id);
    const field_order = mergeVisibleFieldOrder(
      order,
      visible,
      left.toSpliced(dropIndex - before, 0, ...taken),
    );
    void changeLayout(surface, layoutInOrder(view, field_order)).catch(warn);
  };

  // Shared by the grid's own control and the overlay's menu. The depth is checked before anything
  // is created. After creation the record is awaited for focus, and `tellHiddenRecord` watches in
  // case the view doesn't show it.
  const addSubRecord = (parentId: string) => {
    if (!mayHaveSubRecords(surface, parentId)) return tellTooDeep();
    // what somebody types until it is there isn't meant for its parent
    grid.current?.leave();
    return insertSubRecord(surface, parentId).then(
      (id) => {
        show(id);
        tellHiddenRecord(surface, id, show);
      },
      (error: unknown) => toast.error(failureText(error, t("subRecord.createFailed", "创建子记录失败"))),
    );
  };

  // Turns a box within the grid into the point below its left edge, in window coordinates, where a
  // menu can hang. With the grid at left 100, top 50, a box at x 20, y 30 and height 40 gives x
  // 120, y 120.
  const inWindow = ({ x, y, height }: Box) => {
    const { left = 0, top = 0 } = box.current?.getBoundingClientRect() ?? {};
    return { x: left + x, y: top + y + height };
  };

  // Without dependencies the handle is made anew on each render, so `place()` and `addRow()` use
  // the fields and rows of the latest one.
  useImperativeHandle(ref, () => ({
    addRow: () => newRows.add(),
    place: () => place,
    open: setOverlay,
  }));

  const { groups } = rows;
  const points = useMemo(() => groups && groupPoints(groups, scene.language), [groups, scene.language]);
  const font = tableFontVariables(appearance) as CSSProperties;
  // Comes after the hooks, whose number must not vary between renders. The empty div still carries
  // `box`, which the theme effect reads without a check for null.
  if (!view) return <div ref={box} className="flex-1" style={font} />;

  // Rows can be dragged where their position is their own or a tree gives them a parent. In a
  // sorted or grouped view without a tree, a dropped row would be placed by its values again.
  const mayDrag = rights.records && (isInOrder || rows.tree !== null);

  // The callbacks below close over this render's `fields` and `place`. The row height comes from
  // the view: 200 is cut to 160, and one that is missing, zero or no number becomes `ROW_HEIGHT`,
  // which is also the least.
  const props: GridProps = {
    theme,
    rows,
    columns: fields.map((field, index) => ({
      id: field.id,
      name: field.name,
      width: resized?.fieldId === field.id ? resized.width : resolveColumnWidth(view, field),
      icon: field.field_type,
      hasMenu: true,
      isPrimary: field.is_primary,
      readonly: isSystemField(field.field_type),
      statisticLabel: { showAlways: index === 0, label: t("grid.summary", "统计") },
      ...(field.description.trim() && { description: field.description.trim() }),
    })),
    groupPoints: points,
    groupCollection: groups && groupCollection(groups, allFields, scene, t("grid.emptyGroup", "（空）")),
    rowHeight: Math.max(ROW_HEIGHT, Math.min(160, Math.round(Number(view.config.row_height) || ROW_HEIGHT))),
    freezeColumnCount: Number(view.config["frozen_columns"] ?? 1),
    // Asked for cells as they are drawn. Seeing the first column's cell counts as seeing its
    // record, so comment counts are requested once per row and not once per field. Files still on
    // their way are added to what the record already holds.
    getCellContent([column, row]) {
      const record = recordAt(place, row);
      const field = fields[column];
      // a document shows a table without what people say about it
      if (record && column === 0 && !session.parentDocumentId) comments.see(record.id);
      if (!record || !field) return LOADING;
      const cell = contentOf(record, field);
      return field.field_type === "attachment"
        ? withFiles(cell, filesComingTo(session, { recordId: record.id, fieldId: field.id }))
        : cell;
    },
    // Null means that the cell can't be edited: the person may not change records, or there is no
    // record or field at that position.
    getCellEditor([column, row]) {
      const record = rights.records ? recordAt(place, row) : undefined;
      const field = fields[column];
      return record && field
        ? cellEditor(record, field, {
            people: members,
            mayAddChoices: rights.fields,
            open: openCell,
          })
        : null;
    },
    getRowTreeData: rows.tree
      ? (row) => {
          const id = rows.idAt(row);
          // No id at this row gives undefined, so nothing is drawn for the tree. A row that has an
          // id but no place in the tree yet is shown at depth 0, without children and without a
          // number.
          if (id === undefined) return undefined;
          // a new one hangs below nothing
          const at = rows.tree?.placeOf(id);
          return {
            treeDepth: at?.depth ?? 0,
            treeHasChildren: at?.hasChildren ?? false,
            treeExpanded: at?.isOpen ?? false,
            ...(at && { rootDisplayIndex: at.rootNumber }),
          };
        }
      : undefined,
    rowControls: [...(mayDrag ? [{ type: "Drag" as const }] : []), { type: "Checkbox" as const }],
    rowIndexVisible: true,
    selectable: "All",
    draggable: mayLayOut ? (mayDrag ? "All" : "Column") : mayDrag ? "Row" : "None",
    isMultiSelectionEnable: true,
    // before they are read it isn't known how many there are, and a click is meant for one of them
    isRowAppendEnable: rights.records && isRead,
    isColumnAppendEnable: rights.fields,
    isColumnResizable: mayLayOut,
    isColumnFreezable: mayLayOut,
    isColumnHeaderMenuVisible: true,
    columnStatistics: statistics,
    rowCountLabel: isRead
      ? t("toolbar.rows", "{{count}} 行", {
          count: countRecords(rows),
        })
      : "",
    commentCountMap: comments.counts,
    collaborators: people.flatMap((person) =>
      person.recordId && person.fieldId
        ? [{ ...person, cellId: `${person.recordId}-${person.fieldId}` }]
        : [],
    ),
    searchHits,
    searchCursor: hit
      ? [fields.findIndex(({ id }) => id === hit.field_id), rows.indexOf(hit.id) ?? -1]
      : null,
    prefillingRowIndexes: newRows.draftRow === undefined ? NONE : new Set([newRows.draftRow]),
    prefilling:
      newRows.draftRow === undefined
        ? null
        : {
            isLoading: false,
            onCancel: newRows.cancelDraft,
            onClickOutside: newRows.sendDraft,
          },
    cellErrors: writing.errors,

    onRegionHover: (region, [column]) => {
      // Any other region, or a description of mere spaces, gives no text and so closes the
      // tooltip.
      const text = region?.type === "ColumnDescription" ? fields[column]?.description.trim() : undefined;
      setDescription(region && text ? { text, at: region } : null);
    },
    onRowExpand: (row) => {
      const id = rows.idAt(row);
      if (id) openRecord(surface, id);
    },
    onCommentCountClick: (row) => {
      const id = rows.idAt(row);
      if (id) openRecord(surface, id, { withComments: true });
    },
    onReadonlyCellOpen: ([, row]) => {
      // one that is still on its way, or was deleted a moment ago, has nothing to show
      const record = recordAt(place, row);
      if (record) openRecord(surface, record.id);
    },
    onCellPreview: openPart,
    onTreeToggle: (row) => {
      const id = rows.idAt(row);
      if (id) toggleTreeRecordExpanded(surface, id);
    },
    onGroupToggle: (path) => toggleGroupCollapse(surface, path),
    onGroupHeaderMenu: (at) => setOverlay({ kind: "groupMenu", at }),
    onHeaderMenuClick: (column, at) =>
      setOverlay({ kind: "fieldMenu", fields: [fields[column]!], at: inWindow(at) }),
    onHeaderCellDoubleClick: (column, at) =>
      rights.fields && panel.openForEdit(fields[column]!.id, inWindow(at)),
    onColumnStatisticClick: (column, at) =>
      mayLayOut && setOverlay({ kind: "statisticMenu", field: fields[column]!, at: inWindow(at) }),
    // Chosen columns open the field menu, anything else the record menu. `newRows.sendFor` is told
    // the first chosen row before the menu opens, with undefined if there is none or it has no id.
    onGridContextMenu: (selection, at) => {
      const chosen = selectedFields(selection, fields);
      if (chosen.length === 0) return;
      if (selection.type === "Columns") setOverlay({ kind: "fieldMenu", fields: chosen, at });
      else {
        const [first] = selectedRows(selection, rows.count);
        newRows.sendFor(first && rows.idAt(first[0]));
        setOverlay({ kind: "recordMenu", selection, at });
      }
    },
    onSelectionChanged: (selection) => {
      // Only whole rows are remembered as chosen; a selection of cells or columns leaves an empty
      // list.
      const chosen = selection.type === "Rows" ? selectedRows(selection, rows.count) : [];
      remember(surface, { selectedRows: chosen });
      const count = countRows(chosen);
      // Small selections need no hold, and when every row is chosen their order makes no
      // difference to which ones are meant. Only what lies between keeps the rows still.
      const isHeld = count > MOST_FOLLOWED_ROWS && count < rows.count;
      const release = chosenHold.current;
      // The new hold is taken before the old one is released, so that rows can't move in between
      // when one large selection follows another.
      chosenHold.current = isHeld ? rows.hold() : null;
      release?.();
      // asked for later, others might stand there
      if (isHeld) for (const range of chosen) void rows.idsBetween(...range).catch(() => undefined);
      onSelectionChanged?.(selection);
    },
    initialPlace: surface.memory,
    onScrolled: (scrolled) => {
      remember(surface, scrolled);
      markScrollActivity();
    },
    // The cell is remembered by ids, as its numbers may mean another cell once rows or columns
    // move. `onEditingChanged` and `onCellDataChange` read this memory, so it is written before
    // anything else is told.
    onActiveCellChanged: (cell) => {
      const recordId = cell ? rows.idAt(cell[1]) : undefined;
      const fieldId = cell && fields[cell[0]]?.id;
      const at = recordId && fieldId ? { recordId, fieldId } : null;
      remember(surface, { activeCell: at });
      broadcastCellFocus(surface, at && { ...at, isEditing: false });
      // Also says whether another record is still awaited, as focus that moves on its way to a new
      // record differs from somebody leaving the row.
      newRows.leaveFor(recordId, awaited.current !== null);
      heldRow.leave(recordId);
    },
    // Called with the cell when editing starts and with null when it ends. The earlier hold is
    // released first, so repeated calls leave one hold at most.
    onEditingChanged: (cell) => {
      hold.current?.();
      hold.current = cell ? rows.hold() : null;
      const { activeCell } = surface.memory;
      if (activeCell) broadcastCellFocus(surface, { ...activeCell, isEditing: cell !== null });
    },
    // Works as `onEditingChanged` does, with a hold of its own from pressing until letting go.
    onPressed(isPressed) {
      pressHold.current?.();
      pressHold.current = isPressed ? rows.hold() : null;
    },
    onCopy: (selection, event) => void copySelection(place, selection, event),
    // also for who loses the right in the middle of a word, which would be lost with it
    onCellDataChange(cell, value, base) {
      // one that was left for this one has its way free
      if (rows.idAt(cell[1]) === surface.memory.activeCell?.recordId)
        heldRow.hold([fields[cell[0]]?.id ?? ""]);
      // Written by position, so the numbers must still mean the cell that was edited; the hold
      // taken in `onEditingChanged` sees to that.
      writing.writeAt(cell, value, base);
    },
    onHiddenCellChange: writing.writeHidden,
    hasRemoved: session.pending.wasRemoved,
    ...(rights.records && {
      onRowAppend: ({ groupValues }) => newRows.add(groupValues && { groupValues: groupValues as never }),
      onWriteBelow: newRows.writeBelow,
      onFill: (source, row) => void fillSelection(place, source, row).catch(warn),
      // The rows are held from the copy until the clearing is over, as the selection is made of
      // positions: rows that moved meanwhile would have others emptied. `finally` releases them
      // after a failure too, and a failed copy clears nothing.
      onCut(selection, event) {
        const copied = copySelection(place, selection, event, true);
        if (!copied) return;
        heldRow.hold(selectedFields(selection, fields).map(({ id }) => id));
        // emptied only when all of it is in the clipboard, which takes a moment for rows that are read first
        const release = rows.hold();
        void copied
          .then(() => clearSelection(place, selection))
          .catch(warn)
          .finally(release);
      },
      // Hands over the rows made below the table, a way to show a record and the hold on the row,
      // so that pasting can use the same ones as typing.
      onPaste: (selection, event) =>
        pasteOver(place, selection, event, { made: newRows.below.current, show, hold: heldRow.hold }),
      mayDrop: ([column, row], carried) =>
        fields[column]?.field_type === "attachment" && carriesFiles(carried) && Boolean(recordAt(place, row)),
      // Takes row and column for granted, relying on `mayDrop` having accepted the cell first.
      onDrop: ([column, row], carried) =>
        putFilesInto(session, { recordId: rows.idAt(row)!, fieldId: fields[column]!.id }, carried),
      onClear(selection) {
        heldRow.hold(selectedFields(selection, fields).map(({ id }) => id));
        void clearSelection(place, selection).catch(warn);
      },
    }),
  };
  // These callbacks are set only where the right or the layout allows them; without one, the grid
  // has nothing to call.
  if (mayDrag) props.onRowsDrop = (moved, drop) => moveRows(surface, moved, drop, isInOrder);
  if (rights.records && rows.tree)
    props.onInsertSubRecord = (row) => {
      const id = rows.idAt(row);
      if (id) void addSubRecord(id);
    };
  if (rights.fields) props.onColumnAppend = (at) => panel.openForAdd(inWindow(at));
  if (mayLayOut) {
    props.onColumnWidthChange = setWidth;
    props.onColumnsDrop = moveColumns;
    props.onFreezeCountChange = (count) =>
      void changeLayout(surface, { config: { frozen_columns: count } }).catch(warn);
  }

  return (
    <div ref={box} className="relative min-h-0 flex-1 overflow-clip" style={font}>
      <Grid gridRef={grid} {...props} />
      {description && (
        <Tooltip open content={description.text} className="whitespace-pre-line">
          <span
            className="pointer-events-none absolute"
            style={{
              left: description.at.x,
              top: description.at.y,
              width: description.at.width,
              height: description.at.height,
            }}
          />
        </Tooltip>
      )}
      <GridOverlay
        open={overlay}
        place={place}
        onOpen={setOverlay}
        onRestoreFocus={() => grid.current?.focus()}
        onShowRecord={show}
        onAddRecord={newRows.add}
        onAddSubRecord={(id) => void addSubRecord(id)}
        // what an entry of a menu has opened stays when the menu closes
        onClose={() => setOverlay((current) => (current === overlay ? null : current))}
      />
    </div>
  );
}

/**
 * Writes into the surface's memory in place and renders nothing, which suits scrolling. Keys that
 * aren't given keep their value; one given as null, such as `activeCell`, is overwritten.
 */
function remember({ memory }: TableSurface, seen: Partial<TableSurface["memory"]>): void {
  Object.assign(memory, seen);
}
