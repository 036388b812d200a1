/*
 * Tells which fields an undo left as they were, in two lists: those that can be undone one by one
 * and those that need the version history. It keeps no open state of its own: it is open as long
 * as it is mounted, and each way of closing it calls onClose, after which the parent must stop
 * drawing it. The lists get ids only and look up names and icons in the table in scope.
 */
import { TriangleAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";

/**
 * The two lists hold field ids. An empty one loses its section, and without unrestorable ids the
 * button to the version history goes too.
 */
interface FieldBatchRestoreDialogProps {
  restorableIds: readonly string[];
  unrestorableIds: readonly string[];
  onOpenVersionHistory: () => void;
  onClose: () => void;
}

/** Shows after a step back that could not bring all fields back. */
export function FieldBatchRestoreDialog(props: FieldBatchRestoreDialogProps) {
  const { restorableIds, unrestorableIds, onOpenVersionHistory, onClose } = props;
  const { t } = useTranslation("kivdata");
  // The summary names both numbers in one sentence, so each needs its own key; the section titles
  // use the plain count.
  const counts = { restorableCount: restorableIds.length, unrestorableCount: unrestorableIds.length };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader icon={<TriangleAlert />}>
          <DialogTitle>{t("field.batchRestore.title", "部分字段无法在此步撤销中恢复")}</DialogTitle>
          <DialogDescription>
            {t(
              "field.batchRestore.summary",
              "可用 Ctrl+Z 逐个恢复的简单字段：{{restorableCount}}；需从版本历史恢复的复杂字段：{{unrestorableCount}}。",
              counts,
            )}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody className="flex max-h-[360px] flex-col gap-3">
          {restorableIds.length > 0 && (
            <FieldList
              title={t("field.batchRestore.restorableSection", "可逐个撤销（{{count}}）", {
                count: restorableIds.length,
              })}
              ids={restorableIds}
            />
          )}
          {unrestorableIds.length > 0 && (
            <FieldList
              title={t("field.batchRestore.unrestorableSection", "需要版本历史（{{count}}）", {
                count: unrestorableIds.length,
              })}
              ids={unrestorableIds}
            />
          )}
        </DialogScrollBody>
        <DialogFooter>
          <Button onClick={onClose}>{t("field.batchRestore.close", "知道了")}</Button>
          {unrestorableIds.length > 0 && (
            <Button
              variant="primary"
              onClick={() => {
                // Both calls are needed, since opening the history doesn't take this dialog away:
                // in TableHistory they write to two separate values.
                onClose();
                onOpenVersionHistory();
              }}
            >
              {t("field.batchRestore.openVersionHistory", "打开版本历史")}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Must stand within a table's scope, and the ids must be unique, as they serve as keys.
 */
function FieldList({ title, ids }: { title: string; ids: readonly string[] }) {
  const { t } = useTranslation("table");
  const fields = useTable((state) => state.fields);
  return (
    <section>
      <h3 className="pb-1 text-sm font-semibold">{title}</h3>
      <ul className="flex flex-col gap-1">
        {ids.map((id) => {
          // The table may no longer hold the field. Then the entry stays in the list under a
          // general name, so the number of entries still matches the count in the title.
          const field: TableField | undefined = fields.find((one) => one.id === id);
          return (
            <li key={id} className="flex items-center gap-2">
              <FieldTypeIcon type={field?.field_type} />
              <span className="truncate">{field?.name ?? t("history.deletedField", "已删除的字段")}</span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
