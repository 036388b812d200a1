/*
 * Lets a person finish a task by writing a conclusion and choosing which of its result items go
 * with it. The text starts from what the task or its latest run already says, and the items start
 * all chosen. Both live in local state until the person publishes; then one COMPLETE call carries
 * them through useTaskAction, and the dialog closes if that succeeded.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Textarea } from "#src/ui/input.tsx";
import { useNameOfKind } from "../assets/itemButton.tsx";
import { listTaskResultItems } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";
import { useTaskAction } from "./useTask.ts";

const SUMMARY_LENGTH = 20_000;

interface CompleteDialogProps extends Omit<TaskPart, "isOwn"> {
  onClose: () => void;
}

/** The responsible person says what the result is, and which things belong to it. */
export function CompleteDialog({ project, task, onClose }: CompleteDialogProps) {
  const { t } = useTranslation("project");
  const { busyKey, act } = useTaskAction();
  const nameOfKind = useNameOfKind();
  const items = listTaskResultItems(task);
  // Kept in state without a setter, so a task that is refreshed while the dialog is open does not
  // shift what isWritten compares against. An empty result_summary falls through to the run's
  // summary, and without a run to "".
  const [begun] = useState(task.result_summary || (task.latest_run?.result_summary ?? ""));
  const [summary, setSummary] = useState(begun);
  // Taken on the first render alone: an item that turns up later is listed but not chosen until
  // somebody adds it.
  const [chosen, setChosen] = useState<readonly string[]>(
    items.map(({ context_item_id }) => context_item_id),
  );
  // Works from the latest state rather than from the rendered one, so two quick toggles both
  // count. With ["a", "b"], toggling "a" gives ["b"], and toggling it again gives ["b", "a"].
  const toggle = (id: string) =>
    setChosen((now) => (now.includes(id) ? now.filter((one) => one !== id) : [...now, id]));
  const complete = async () => {
    // somebody may have deleted one meanwhile
    const item_ids = chosen.filter((id) => items.some(({ context_item_id }) => context_item_id === id));
    // The result decides whether the dialog closes: when act reports no success, it stays open
    // with the text and the choice intact for another try.
    const done = await act(
      "complete",
      () =>
        apiService.call(PROJECT_TASK.COMPLETE(project.id, task.id), {
          body: { result_summary: summary.trim(), item_ids },
        }),
      t("result.completed", "任务已完成"),
    );
    if (done) onClose();
  };
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={summary !== begun}
      isBusy={busyKey !== null}
      closeLabel={t("common:close", "关闭")}
    >
      <DialogHeader>
        <DialogTitle>{t("completeTitle", "完成并发布交付结果")}</DialogTitle>
      </DialogHeader>
      <Field
        label={t("event.conclusion", "结论")}
        hint={t("result.completeHint", "所有 Project 成员都能看到结论和所选交付物。")}
      >
        <Textarea
          rows={8}
          value={summary}
          maxLength={SUMMARY_LENGTH}
          onChange={({ target }) => setSummary(target.value)}
        />
      </Field>
      {items.length > 0 && (
        <ul className="flex max-h-60 flex-col divide-y divide-line overflow-y-auto rounded-card border border-line">
          {items.map((item) => {
            const isChosen = chosen.includes(item.context_item_id);
            return (
              <li key={item.id} className="flex items-center gap-3 px-3 py-2">
                <span className="min-w-0 flex-1">
                  <span className="block truncate">{item.title || t("assets.untitled", "未命名资产")}</span>
                  <span className="block truncate text-sm text-muted">
                    {[nameOfKind(item.item_type), item.preview].filter(Boolean).join(" · ")}
                  </span>
                </span>
                <Button size="small" aria-pressed={isChosen} onClick={() => toggle(item.context_item_id)}>
                  {isChosen ? t("added", "已加入执行结果") : t("add", "添加到执行结果")}
                </Button>
              </li>
            );
          })}
        </ul>
      )}
      <DialogFooter>
        <Button disabled={busyKey !== null} onClick={onClose}>
          {t("continueReview", "继续检查")}
        </Button>
        <Button variant="primary" loading={busyKey !== null} onClick={() => void complete()}>
          {t("result.publish", "完成并发布")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
