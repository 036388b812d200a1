import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { tellCellGone } from "#src/tables/data/notices.ts";
import { readEntered } from "#src/tables/data/readCellText.ts";
import { refusalText } from "#src/tables/data/refusalText.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";
import { toast } from "#src/ui/toast.tsx";
import type { CellAddress, CellError, GridProps } from "../engine/types.ts";
import { commitCellValue } from "./commitCellValue.ts";

/** Brings what people write in cells to the table. What isn't taken has a sign at its cell. */
export function useCellWriting(columns: readonly TableField[]) {
  const { t } = useTranslation("table");
  const { session, rows } = useTableSurface();
  const fields = useTable((state) => state.fields);
  const words = useRecordWords();
  /** What the fields can't hold, and so never went to the server. */
  const [refusals, setRefusals] = useState<readonly CellError[]>([]);

  function write(recordId: string, field: TableField, value: unknown, base: unknown) {
    const isOther = (one: CellError) => one.recordId !== recordId || one.fieldId !== field.id;
    const onDismiss = () => setRefusals((all) => all.filter(isOther));
    onDismiss();
    const refusal = commitCellValue(session, { recordId, field, value, base: base as CellValue | null });
    if (!refusal) return;
    const errorMsg = refusalText(refusal);
    toast.error(t("error.validationFailed", "内容不符合字段要求"), {
      id: "cell-refused",
      description: errorMsg,
    });
    const typed = typeof value === "string" ? value : "";
    setRefusals((all) => [...all, { recordId, fieldId: field.id, errorMsg, typed, onDismiss }]);
  }

  /** Writes into a cell whose row or column may have gone while somebody wrote: what they wrote isn't lost with it. */
  const writeHidden: NonNullable<GridProps["onHiddenCellChange"]> = ({ recordId, fieldId, value, base }) => {
    const field = fields.find(({ id }) => id === fieldId);
    if (field && session.records.get(recordId)) return write(recordId, field, value, base);
    const tellGone = () => tellCellGone(typeof value === "string" ? value : "");
    const read = field && readEntered(field, value);
    if (!read?.valid) return tellGone();
    // only the view may have gone, and with it all that the window knows of the record
    return void editCells(session, [{ recordId, fieldId, value: read.value, base: base as CellValue }]).then(
      ({ records }) => records.length === 0 && tellGone(),
      tellGone,
    );
  };

  function writeAt([column, row]: CellAddress, value: unknown, base: unknown) {
    const field = columns[column];
    const recordId = rows.idAt(row);
    // a deleted one keeps its row as long as somebody writes there
    if (field && recordId) writeHidden({ recordId, fieldId: field.id, value, base });
  }

  const problems = session.pending
    .problems()
    .map(({ recordId, fieldId, message, value, retry, dismiss }): CellError => {
      const field = columns.find(({ id }) => id === fieldId);
      return {
        recordId,
        fieldId,
        errorMsg: message,
        typed: field ? formatCellDisplayText(value, field, words) : "",
        onRetry: retry,
        onDismiss: dismiss,
      };
    });
  return { writeAt, writeHidden, errors: [...problems, ...refusals] };
}
