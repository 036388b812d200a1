/*
 * Draws the fields of a record's form: its title on top, then one labelled row for each remaining
 * field. Values and errors are read from the `RecordForm` handed in, and what somebody enters goes
 * back through `form.change`, so nothing typed is kept here. `RecordFields` settles the order and
 * how the title looks; `RecordField` then picks the rights, names and editors that a single row
 * needs. Saving belongs to the caller, which is reached from here only by `onRetry`.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { orderFieldsByColumnMeta, resolveDisplayedFields } from "#src/tables/data/fieldLayout.ts";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { useFieldControl, useFieldLabelId } from "#src/ui/field.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { RecordFormAttachmentField } from "../files/recordFormAttachmentField.tsx";
import { FieldValueEditor } from "../fieldValueEditor.tsx";
import type { RecordForm } from "../form/recordForm.ts";
import { LinkField } from "../links/linkField.tsx";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";

interface RecordFieldsProps {
  form: RecordForm;
  /** The record's id; a new one will have it. */
  recordId: string;
  /**
   * Passed on to the links and attachments of each row, since a new record's id names nothing that
   * is stored yet.
   */
  isNew: boolean;
  disabled: boolean;
  /**
   * The retry button beside a refused field runs this. `FormBody` passes its own submit, so the
   * whole form is saved again, not that field alone, and the dialog closes if it succeeds.
   */
  onRetry: () => void;
}

/** The title and all other fields, in the order of the view; those that it hides come last. */
export function RecordFields({ form, recordId, isNew, disabled, onRetry }: RecordFieldsProps) {
  const { t } = useTranslation("record");
  const all = useTable((state) => state.fields);
  const view = useShownView();
  const words = useRecordWords();
  // Without a view, the table's fields show in their own order and none counts as hidden.
  const shown = view ? resolveDisplayedFields(all, view) : all;
  // With fields A, B and C and a view that shows C, then A, the form lists C, A, B. `includes`
  // compares the objects themselves, so both lists have to be made from the same `all`.
  const hidden = view ? orderFieldsByColumnMeta(all, view).filter((field) => !shown.includes(field)) : [];
  const fields = [...shown, ...hidden];
  const title = fields.find(({ is_primary }) => is_primary);
  // A table's fields may hold no primary one, as before they are loaded; error and value are then
  // undefined and the heading falls back to the untitled text.
  const error = title && form.errorOf(title.id);
  const value = title && form.valueOf(title.id);
  // Decides whether the title is edited in the large input. A value with a line break isn't,
  // because a one-line input would drop the break; such a title, like one of another type, is only
  // a heading above and gets its editor in a row below. When the form is disabled, a typed title
  // becomes a heading too, but still has no row of its own.
  const isTyped =
    title !== undefined &&
    TYPED.has(title.field_type) &&
    !(typeof value === "string" && value.includes("\n"));
  const untitled = t("table:cell.untitledRecord", "未命名记录");
  return (
    <div className="min-h-0 flex-1 scroll-edges overflow-y-auto px-5 pt-4 pb-5">
      {isTyped && !disabled ? (
        <Field label={<span className="sr-only">{title.name}</span>} error={error} className="mb-2 gap-0">
          <Input
            size="large"
            value={typeof value === "string" ? value : formatCellDisplayText(value as never, title, words)}
            placeholder={title.name}
            onChange={(event) => form.change(title.id, event.target.value)}
            boxClassName="-ml-2 w-[calc(100%+8px)] border-transparent bg-transparent px-2 text-xl hover:border-line-strong"
            className="font-semibold"
          />
        </Field>
      ) : (
        <h2 className="mb-2 flex min-h-9 items-center text-xl font-semibold break-words select-text">
          {(title && formatCellDisplayText(value as never, title, words)) || untitled}
        </h2>
      )}
      <div className="flex flex-col gap-1">
        {fields.map(
          (field) =>
            !(isTyped && field === title) && (
              <RecordField key={field.id} {...{ form, field, recordId, isNew, disabled, onRetry }} />
            ),
        )}
      </div>
    </div>
  );
}

/** Titles of one line that are typed stand above the others, as large as they are. */
const TYPED: ReadonlySet<string> = new Set(["text", "url", "email", "phone"]);

interface RecordFieldProps extends RecordFieldsProps {
  field: TableField;
}

/**
 * One row: label, editor and, below it, hint or error. The editor gets functions for links and
 * attachments, which need more than a value, such as the table's id or the record's. A link field
 * of a new record gets no record id at all, whereas attachments get the id together with `isNew`.
 */
function RecordField({ form, field, recordId, isNew, disabled, onRetry }: RecordFieldProps) {
  const { t } = useTranslation("record");
  const { session } = useTableSurface();
  // This follows the right to change fields, not the one to change records, so a person may be
  // able to fill in a choice without being able to add one.
  const mayAddChoices = useTable(({ rights }) => rights.fields);
  const { people } = useTableMemberDisplayNames();
  const words = useRecordWords();
  const value = form.valueOf(field.id);
  const error = form.errorOf(field.id);
  // System fields stay fixed even for somebody who may edit everything else in the record.
  const isFixed = disabled || isSystemField(field.field_type);
  const change = (next: unknown) => form.change(field.id, next);
  return (
    <Field
      label={
        <span className="flex min-h-7 items-center gap-2 text-base font-normal text-muted">
          <FieldTypeIcon type={field.field_type} size={16} />
          <span className="min-w-0 truncate" title={field.name}>
            {field.name}
          </span>
        </span>
      }
      hint={field.description.trim()}
      error={
        error && (
          <span className="flex items-center gap-2">
            {error}
            {form.isRefused(field.id) && (
              <Button variant="link" size="small" disabled={form.isSaving} onClick={onRetry} className="px-0">
                {t("common:retry", "重试")}
              </Button>
            )}
          </span>
        )
      }
      className={ROW}
    >
      <FieldValueEditor
        look="bare"
        field={field}
        value={value}
        onChange={change}
        disabled={isFixed}
        people={people}
        words={words}
        mayAddChoices={mayAddChoices}
        renderLink={() => (
          <FieldGroup>
            <LinkField
              tableId={session.tableId}
              {...{ field, value, words }}
              recordId={isNew ? undefined : recordId}
              disabled={isFixed}
              onChange={change}
            />
          </FieldGroup>
        )}
        renderAttachment={() => (
          <FieldGroup>
            <RecordFormAttachmentField
              {...{ recordId, isNew, field, value }}
              disabled={isFixed}
              onChange={change}
            />
          </FieldGroup>
        )}
      />
    </Field>
  );
}

/** A group of controls that share the field's name. */
function FieldGroup({ children }: { children: ReactNode }) {
  // The group takes its id from the surrounding `Field` and its name from that field's label, so
  // this has to be drawn inside a `Field`. That way several buttons or links are announced under
  // one name.
  return (
    <div role="group" id={useFieldControl({}).id} aria-labelledby={useFieldLabelId()} className="px-2 py-1">
      {children}
    </div>
  );
}

/** Names on the left, values beside them; hints and errors below the value. */
const ROW =
  "grid grid-cols-[136px_minmax(0,1fr)] items-start gap-x-1 gap-y-0 [&>:first-child]:min-w-0 [&>:first-child>label]:min-w-0 [&>:last-child]:col-start-2 [&>:last-child]:px-2";
