/*
 * Lists field changes as lines of old value, arrow and new value. The list is cut short until its
 * button opens it, and each entry goes to a line component that finds the field, then formats both
 * values with the shared words. A change that carries a kind concerns the column itself, so its
 * line shows a label in place of values.
 */
import { ArrowRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { CellWords } from "#src/tables/data/cellDisplay.ts";
import { type FieldChange, fieldOfChange, formatHistoryCellValue } from "#src/tables/data/changeLog.ts";
import { Button } from "#src/ui/button.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";

interface ChangeLinesProps {
  /**
   * Record id and field id together form the list key, so a pair should occur only once here.
   */
  changes: readonly FieldChange[];
  /** The fields as they are now, and as they were. */
  fields: readonly TableField[];
  words: CellWords;
}

/**
 * With six changes, four lines show and the button counts the other two. Once opened, the list
 * stays open until it is unmounted.
 */
const FIRST = 4;

/** What has become of each field: its old value, and the new one. */
export function ChangeLines({ changes, fields, words }: ChangeLinesProps) {
  const { t } = useTranslation("record");
  const [isOpen, setIsOpen] = useState(false);
  const shown = isOpen ? changes : changes.slice(0, FIRST);
  return (
    <ul className="flex flex-col gap-1 py-1 text-sm">
      {shown.map((change) => (
        <li key={`${change.recordId} ${change.fieldId}`} className="min-w-0">
          <ChangeLine change={change} fields={fields} words={words} />
        </li>
      ))}
      {changes.length > shown.length && (
        <li>
          <Button variant="link" size="small" className="relative z-1 px-0" onClick={() => setIsOpen(true)}>
            {t("history.more", "其余更改：{{count}}", { count: changes.length - shown.length })}
          </Button>
        </li>
      )}
    </ul>
  );
}

interface ChangeLineProps extends Omit<ChangeLinesProps, "changes"> {
  change: FieldChange;
}

function ChangeLine({ change, fields, words }: ChangeLineProps) {
  const { t } = useTranslation("table");
  const field = fieldOfChange(change, fields);
  // Stays falsy for a change of a cell's value, and that is what lets the line with the old and
  // new value appear below.
  const kind =
    change.changeKind &&
    {
      field_create: t("history.createdColumn", "新增列"),
      field_update: t("history.updatedColumn", "修改列"),
      field_delete: t("history.deletedColumn", "删除列"),
    }[change.changeKind];
  const textOf = (value: unknown) => formatHistoryCellValue(value, field, words);
  // A column change has no values to show, so formatting is skipped. Whether a side counts as
  // empty is decided below on the raw value, not on these texts.
  const [before, after] = change.changeKind ? ["", ""] : [textOf(change.old), textOf(change.new)];
  return (
    <>
      <span className="flex min-w-0 items-center gap-1.5 text-muted">
        <FieldTypeIcon type={field.field_type} />
        <span className="truncate">{field.name}</span>
        {kind && <span className="shrink-0 text-faint">{kind}</span>}
      </span>
      {!kind && (
        <span className="flex min-w-0 flex-wrap items-center gap-x-1.5 pl-5 text-foreground">
          {!isEmptyValue(change.old) && (
            <del className="line-clamp-3 max-w-full break-words text-danger">{before}</del>
          )}
          <ArrowRight size={12} aria-hidden className="shrink-0 text-faint" />
          {isEmptyValue(change.new) ? (
            <span className="text-faint">{t("grid.emptyGroup", "（空）")}</span>
          ) : (
            <ins className="line-clamp-3 max-w-full break-words text-success no-underline">{after}</ins>
          )}
        </span>
      )}
    </>
  );
}
