/*
 * Asks for confirmation before fields are deleted and lists what else goes or changes with them.
 * Opening it sends one request per field for its references; the answers are merged as they arrive
 * and shown inside the dialog. The answers only inform: confirming isn't held back by one that is
 * pending or failed. On confirmation the fields are removed one after another.
 */
import { useQueries } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { FIELD, type FieldReferences } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { listed } from "#src/services/phrases.ts";
import { removeField } from "#src/tables/data/fields.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";

interface DeleteFieldsQuestionProps {
  fields: readonly TableField[];
  onClose: () => void;
  /** Where the keyboard goes on; else near the place that asked. */
  onRestoreFocus?: () => void;
}

/** Asks before fields are deleted: one question, however many there are, with all that would change with them. */
export function DeleteFieldsQuestion({ fields, onClose, onRestoreFocus }: DeleteFieldsQuestionProps) {
  const { t } = useTranslation("field");
  const { session } = useTableSurface();
  const answers = useQueries({
    queries: fields.map(({ id }) => ({
      queryKey: ["field-references", id],
      // With gcTime 0 the answer is dropped once the dialog is gone, so that the next question
      // asks afresh. Without retries a failure is shown at once.
      queryFn: () => apiService.call(FIELD.DELETE_REFERENCES(id)),
      gcTime: 0,
      retry: false,
    })),
  });
  // A query that is pending or failed has no data and adds nothing, so the lists can be incomplete
  // while a state is shown.
  const references = answers.flatMap(({ data }) => data ?? []);
  const isConcerned = references.some(
    ({ symmetric_link, affected_views }) => symmetric_link || affected_views.length > 0,
  );
  // Loading goes before failure: with one answer failed and another pending it still says loading.
  // Null once all have succeeded.
  const state = answers.some(({ isPending }) => isPending)
    ? t("deleteImpact.loading", "正在分析字段依赖...")
    : answers.some(({ isError }) => isError)
      ? t("deleteImpact.fetchError", "依赖信息加载失败，仍可继续删除")
      : null;
  const names = listed(fields.map(({ name }) => name));

  const remove = async () => {
    try {
      // One at a time, and the first failure ends the loop: if the second of three fails, the
      // first stays deleted and the third isn't tried.
      for (const { id } of fields) await removeField(session, id);
    } catch (error) {
      toast.error(failureText(error, t("errors.deleteFailedTitle", "删除字段失败")));
      // Thrown on after the toast, so that the promise given to the dialog rejects instead of
      // looking like a success.
      throw error;
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      variant="destructive"
      title={t("deleteImpact.title", "删除字段「{{name}}」", { name: names })}
      description={t("deleteFields.question", "字段及其所有内容都会被删除：{{names}}", { names })}
      confirmText={t("deleteImpact.confirm", "确认删除")}
      onConfirm={remove}
      {...(onRestoreFocus && { onRestoreFocus })}
    >
      {(state || isConcerned) && (
        <>
          {state && (
            <p role="status" className="text-muted">
              {state}
            </p>
          )}
          <Impact references={references} />
        </>
      )}
    </ConfirmDialog>
  );
}

function Impact({ references }: { references: readonly FieldReferences[] }) {
  const { t } = useTranslation("field");
  const counterparts = references.flatMap(({ symmetric_link }) => symmetric_link ?? []);
  // Keyed by id, since several of the fields can affect the same view: it is listed once, and the
  // count in the heading is that of distinct views.
  const views = new Map(
    references.flatMap(({ affected_views }) =>
      affected_views.map(({ id, name }): [string, string] => [id, name]),
    ),
  );
  // Gives false for an empty list, so no heading stands without entries.
  const list = (heading: string, entries: readonly string[]) =>
    entries.length > 0 && (
      <div>
        <p className="font-semibold">{heading}</p>
        <ul className="max-h-32 overflow-y-auto text-muted">
          {entries.map((entry) => (
            <li key={entry} className="truncate">
              {entry}
            </li>
          ))}
        </ul>
      </div>
    );
  return (
    <>
      {list(
        t("deleteImpact.symmetricLinkTitle", "对称关联字段将同步删除"),
        counterparts.map(({ table_name, field_name }) => `${table_name} · ${field_name}`),
      )}
      {list(t("deleteImpact.affectedViewsTitle", "受影响的视图（{{count}}）", { count: views.size }), [
        ...views.values(),
      ])}
    </>
  );
}
