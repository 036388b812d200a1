/*
 * Renders a sheet in which somebody picks a format, a range of rows and the fields, and turns
 * these choices into a saved file. The choices live in one reducer, and the two sections under the
 * range only read its state and dispatch to it. The view and its query are bundled once as ofView,
 * on which both the counts and the exported selection draw. Saving goes in a fixed order: rows
 * become a selection, the selection becomes a blob, the blob goes to the save dialog, and the
 * sheet closes after that. A cancelled or failed save leaves the sheet open with its choices.
 */
import { useQuery } from "@tanstack/react-query";
import { type Dispatch, useEffect, useReducer, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ExportSelection } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import { orderFieldsByColumnMeta, resolveDisplayedFields } from "#src/tables/data/fieldLayout.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { getExportStats, exportTableFile } from "#src/tables/data/transfer.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import { queryOf, shownView, viewOf } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox, RadioGroup } from "#src/ui/choice.tsx";
import { DialogFooter, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { toast } from "#src/ui/toast.tsx";
import {
  type ExportAction,
  generateFilename,
  type ExportFormat,
  type ExportRange,
  type ExportState,
  exportStateFor,
  reduceExport,
} from "./exportState.ts";

interface DataExportDialogProps {
  /** The view whose records and fields are offered first. */
  view: TableView;
  /**
   * Called when the sheet is dismissed, on cancel, and after a file was saved or given to the
   * browser. A failure or a cancelled save dialog doesn't call it.
   */
  onClose: () => void;
}

/** Writes records into a file of another program, in a view's order and with its fields. */
export function DataExportDialog({ view, onClose }: DataExportDialogProps) {
  const { t, i18n } = useTranslation("export");
  const surface = useTableSurface();
  const { session, memory } = surface;
  const { tableId } = session;
  // An empty name counts as missing here, hence || and not ??. The result seeds the title and the
  // sheet name, and stands in for a blank title in the file name.
  const tableName = useTable(({ table }) => table?.name) || t("filename.defaultTableName", "表格");
  const allFields = useTable((state) => state.fields);
  // The surface knows rows, selection and query of the view it shows now, and the view given here
  // can be another. Whatever comes from the surface is used only if both ids agree; otherwise row
  // positions of one view would be applied to another.
  const isCurrent = viewOf(surface)?.id === view.id;
  const shown = isCurrent ? shownView(view, surface.store.getState()) : view;
  const fields = orderFieldsByColumnMeta(allFields, shown);
  // Decides both the range that is set at first and whether "selected" is offered at all.
  const hasSelection = isCurrent && memory.selectedRows.length > 0;
  // The initializer runs on the first render alone, so a later change of selection or columns
  // doesn't throw away what somebody has set. With 8 fields of which the view displays 5, it
  // starts with 5 ticks and selectAllFields false.
  const [state, dispatch] = useReducer(reduceExport, null, () =>
    exportStateFor(
      hasSelection ? "selected" : "view",
      fields,
      resolveDisplayedFields(allFields, shown),
      tableName,
    ),
  );
  const [isWriting, setIsWriting] = useState(false);
  // Fields can come and go while the sheet is open. If all were chosen, a new field gets its tick,
  // too; otherwise ids that are gone are dropped and the rest is compared anew. With a and b
  // ticked of a, b and c, deleting c leaves 2 ticks for 2 fields, and selectAllFields turns true.
  useEffect(() => dispatch({ type: "SYNC_FIELDS", fields: allFields }), [allFields]);

  const query = isCurrent ? queryOf(surface) : undefined;
  // Without a query the key is left out altogether, as spreading undefined adds nothing; the
  // selection then names the view alone.
  const ofView: ExportSelection = { view_id: view.id, ...(query && { query }) };
  const count = useCounts(tableId, ofView);
  // The chosen rows are counted here from pairs whose both ends belong to the range: [2, 4] and
  // [7, 7] make 3 + 1 = 4. The other two counts come from the server and are undefined until then,
  // which shows no number beside their range.
  const counts: Record<ExportRange, number | undefined> = {
    view: count?.record_count,
    selected: memory.selectedRows.reduce((sum, [from, to]) => sum + to - from + 1, 0),
    all: count?.total_records,
  };
  const rows = counts[state.range];
  // Only a known count can block the export, and exactly the limit still passes. Another format or
  // a smaller range lifts the block at once, since this is worked out on each render.
  const isTooLong = state.format === "pdf" && rows !== undefined && rows > TABLE_LIMITS.printed;

  // Catches its own failures and shows them as a toast, so the button can call it without awaiting
  // it. The loading state covers the whole way, the save dialog included.
  const save = async () => {
    setIsWriting(true);
    try {
      // Resolved at the press and not before, because the ids of selected rows may first have to
      // be fetched.
      const selection = await selectionOf(state.range, surface, ofView);
      // Goes through the ticks in their order and looks each id up among the present fields. An id
      // without a field yields an empty array, which flatMap swallows, so the request names
      // existing fields only.
      const chosen = state.selectedFields.flatMap((id) => allFields.find((field) => field.id === id) ?? []);
      const blob = await exportTableFile(state.format, {
        table_id: tableId,
        ...selection,
        field_ids: chosen.map(({ id }) => id),
        ...optionsOf(state),
      });
      // The title names the file in every format, though its input appears for PDF alone. Blanks
      // don't count: a title of two spaces gives way to the table's name.
      const name = generateFilename(state.title.trim() || tableName, state.format);
      const result = await saveBlobWithDialog(blob, name);
      // Leaving here still passes through finally, so the button is freed again, and there is
      // neither a toast nor a close.
      if (result.status === "cancelled") return;
      // A path is known only for the status "saved". Without one the toast falls back to the
      // generated name, says that a download has begun, and has no button for the folder.
      const path = result.status === "saved" ? result.path : undefined;
      toast.success(
        t("success.exported", "已导出 {{filename}}", { filename: path ? fileNameOf(path) : name }),
        {
          description: path ?? t("kivdoc:exportSavedByBrowser", "已开始下载，保存位置由系统下载设置决定"),
          ...(path && {
            action: {
              label: t("success.showInFolder", "打开文件位置"),
              // Both steps are optional: where the bridge or this function is absent, the press
              // does nothing.
              onClick: () => void norvane()?.showItemInFolder?.(path),
            },
          }),
        },
      );
      onClose();
    } catch (error) {
      toast.error(failureText(error, t("errors.exportFailed", "导出失败，请稍后重试")));
    } finally {
      // Runs after success, cancel and failure alike; without it a failed export would leave the
      // button loading for good.
      setIsWriting(false);
    }
  };

  // The array is built anew on each render, so the "selected" entry comes and goes with the
  // selection. Its "as const" keeps the value a literal, which ExportRange asks for.
  const ranges: { value: ExportRange; label: string }[] = [
    {
      value: "view",
      label: t("exportDialog.rangeView", "视图「{{name}}」中的记录", { name: view.name }),
    },
    ...(hasSelection
      ? [{ value: "selected" as const, label: t("exportDialog.rangeSelected", "选中的记录") }]
      : []),
    { value: "all", label: t("exportDialog.rangeAll", "表格的全部记录") },
  ];

  // The sheet is open for as long as it is rendered. Closing it means telling the parent, which
  // has to stop rendering this component.
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">
            {t("exportDialog.title", "导出「{{name}}」", { name: tableName })}
          </DialogTitle>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-5">
          <Field label={t("exportDialog.formatLabel", "格式")}>
            <SegmentedControl
              value={state.format}
              onValueChange={(format) => dispatch({ type: "SET_FORMAT", format })}
              options={FORMATS}
            />
          </Field>
          <Field label={t("exportDialog.rangeLabel", "范围")}>
            <RadioGroup
              look="rows"
              value={state.range}
              onValueChange={(range) => dispatch({ type: "SET_RANGE", range })}
              options={ranges.map((range) => ({
                ...range,
                aside: counts[range.value]?.toLocaleString(i18n.language),
              }))}
            />
          </Field>
          <FieldSection fields={fields} state={state} dispatch={dispatch} />
          <AdvancedSection state={state} dispatch={dispatch} />
        </DialogScrollBody>
        {isTooLong && (
          <p role="alert" className="text-danger">
            {t("exportDialog.tooLongForPdf", "PDF 最多包含 {{max}} 条记录，请缩小范围或选择其他格式", {
              max: TABLE_LIMITS.printed.toLocaleString(i18n.language),
            })}
          </p>
        )}
        <DialogFooter>
          <Button onClick={onClose}>{t("common:cancel", "取消")}</Button>
          <Button
            variant="primary"
            loading={isWriting}
            disabled={isTooLong || state.selectedFields.length === 0}
            onClick={() => void save()}
          >
            {t("exportDialog.submit", "导出")}
          </Button>
        </DialogFooter>
      </SheetContent>
    </Sheet>
  );
}

const FORMATS: readonly { value: ExportFormat; label: string }[] = [
  { value: "excel", label: "Excel" },
  { value: "csv", label: "CSV" },
  { value: "pdf", label: "PDF" },
  { value: "json", label: "JSON" },
];

/**
 * The selection is part of the query key, so another view or filter asks for its own counts and
 * never shows those of the one before. With a staleTime of 0 a cached count may appear first, but
 * is fetched again when the sheet next opens. The result is undefined while nothing has arrived,
 * also after a first request that failed.
 */
function useCounts(tableId: string, selection: ExportSelection) {
  const { data } = useQuery({
    queryKey: ["table-export", tableId, selection],
    queryFn: () => getExportStats(tableId, selection),
    staleTime: 0,
  });
  return data;
}

/** All chosen rows, also those to which nobody has scrolled. */
async function selectionOf(
  range: ExportRange,
  { rows, memory }: TableSurface,
  ofView: ExportSelection,
): Promise<ExportSelection> {
  // Neither view nor query goes along, so no filter of the view narrows the records.
  if (range === "all") return {};
  if (range === "view") return ofView;
  // The selection holds positions, not ids, and its rows may not be loaded yet. The ranges are
  // resolved side by side, yet the ids keep the order of the ranges. If one of them fails, the
  // whole selection fails and save reports it, rather than exporting a part.
  const ids = await Promise.all(memory.selectedRows.map(([from, to]) => rows.idsBetween(from, to)));
  return { ...ofView, record_ids: ids.flat() };
}

/**
 * Picks from the state what suits the format, so that settings left over from another format
 * aren't sent. Excel gets the headers flag and a sheet name; CSV with a comma as its decimal sign
 * gives { include_headers: true, decimal_sign: "," }.
 */
function optionsOf({ format, includeHeaders, sheetName, decimalSign, orientation, title }: ExportState) {
  if (format === "pdf") return { orientation, title };
  return {
    include_headers: includeHeaders,
    ...(format === "excel" ? { sheet_name: sheetName } : { decimal_sign: decimalSign }),
  };
}

interface SectionProps {
  state: ExportState;
  dispatch: Dispatch<ExportAction>;
}

/**
 * The number of fields goes along with each toggle, because the reducer keeps the ticked ids but
 * not the list they are measured against.
 */
function FieldSection({ fields, state, dispatch }: SectionProps & { fields: readonly TableField[] }) {
  const { t } = useTranslation("export");
  const { selectedFields, selectAllFields } = state;
  // Of 8 fields, 0 ticks show an empty box, 3 the mixed one and 8 a full one. A press on the mixed
  // box ticks all, since selectAllFields is still false then.
  const isSome = selectedFields.length > 0 && !selectAllFields;
  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-sm font-semibold">{t("exportDialog.fieldsSection", "字段")}</h3>
      <Checkbox
        checked={isSome ? "indeterminate" : selectAllFields}
        onCheckedChange={() => dispatch({ type: "SET_ALL_FIELDS", checked: !selectAllFields, fields })}
      >
        {t("exportDialog.fieldsSelectAll", "全部字段（{{count}}）", { count: fields.length })}
      </Checkbox>
      <ul
        aria-label={t("exportDialog.fieldsSection", "字段")}
        className="grid grid-cols-2 gap-x-4 gap-y-2 border-t border-line pt-2"
      >
        {fields.map(({ id, name }) => (
          <li key={id} className="min-w-0">
            <Checkbox
              checked={selectedFields.includes(id)}
              onCheckedChange={() =>
                dispatch({ type: "TOGGLE_FIELD", fieldId: id, fieldCount: fields.length })
              }
            >
              <span className="line-clamp-2 break-words">{name}</span>
            </Checkbox>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** What belongs to the format alone. */
function AdvancedSection({ state, dispatch }: SectionProps) {
  const { t } = useTranslation("export");
  const { format } = state;
  // JSON has nothing to set here. Values of hidden inputs stay in the state and are back when
  // their format is chosen again.
  if (format === "json") return null;
  return (
    <section className="flex flex-col gap-3">
      <h3 className="text-sm font-semibold">{t("exportDialog.advancedSection", "选项")}</h3>
      {format !== "pdf" && (
        <Checkbox
          checked={state.includeHeaders}
          onCheckedChange={(value) => dispatch({ type: "SET_INCLUDE_HEADERS", value })}
        >
          {t("exportDialog.includeHeaders", "第一行为字段名称")}
        </Checkbox>
      )}
      {format === "csv" && (
        <Field label={t("exportDialog.separatorLabel", "分隔符")}>
          <RadioGroup
            value={state.decimalSign}
            onValueChange={(value) => dispatch({ type: "SET_DECIMAL_SIGN", value })}
            options={[
              { value: ".", label: t("exportDialog.separatorComma", "逗号，小数写作 1.5") },
              { value: ",", label: t("exportDialog.separatorSemicolon", "分号，小数写作 1,5") },
            ]}
          />
        </Field>
      )}
      {format === "excel" && (
        <Field label={t("exportDialog.sheetNameLabel", "工作表名称")}>
          <Input
            value={state.sheetName}
            placeholder={t("exportDialog.sheetNamePlaceholder", "工作表")}
            onChange={(event) => dispatch({ type: "SET_SHEET_NAME", value: event.target.value })}
          />
        </Field>
      )}
      {format === "pdf" && (
        <>
          <Field label={t("exportDialog.pdfTitleLabel", "标题")}>
            <Input
              value={state.title}
              placeholder={t("exportDialog.pdfTitlePlaceholder", "显示在第一页")}
              onChange={(event) => dispatch({ type: "SET_TITLE", value: event.target.value })}
            />
          </Field>
          <Field label={t("exportDialog.orientationLabel", "纸张方向")}>
            <RadioGroup
              orientation="horizontal"
              value={state.orientation}
              onValueChange={(value) => dispatch({ type: "SET_ORIENTATION", value })}
              options={[
                { value: "portrait", label: t("exportDialog.orientationPortrait", "纵向") },
                { value: "landscape", label: t("exportDialog.orientationLandscape", "横向") },
              ]}
            />
          </Field>
        </>
      )}
    </section>
  );
}
