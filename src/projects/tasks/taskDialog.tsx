/*
 * Holds the form for writing a new task or rewording an existing one. In editing, three states are
 * compared: the base the person started from, the words now in the fields, and the task as it
 * stands, which may change while the dialog is open. The differences from the base decide what is
 * sent, whether closing would lose anything, and whether somebody else's change collides with the
 * person's own. A saved task goes into the shared store first, then to onSaved, and then the
 * dialog closes.
 */
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import {
  PROJECT_TASK,
  type ProjectTaskRecord,
  TASK_PRIORITIES,
  type TaskPriority,
} from "#protocol/api/projectTask.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { mayWork, nameOfMember, useProjectMembers } from "../queries.ts";
import { useProjectTaskStore } from "./useProjectTaskStore.ts";
import { priorityLabel } from "./status.tsx";
import { changedWords, isContested } from "./taskWords.ts";

/**
 * Both limits are applied through maxLength on the fields, which restrains what is typed; submit
 * does not check them again.
 */
const TITLE_LENGTH = 200;
const DESCRIPTION_LENGTH = 20_000;

interface TaskDialogProps {
  project: ProjectRecord;
  /** Another wording for a task that stands; without one a new task. */
  task?: ProjectTaskRecord;
  /**
   * Called after a successful save, on cancelling, and when there was nothing to save. It is
   * expected to remove the dialog, since the busy state is not cleared on success.
   */
  onClose: () => void;
  onSaved?: (task: ProjectTaskRecord) => void;
}

/** What is to be done, how pressing it is, and who shall do it. */
export function TaskDialog({ project, task, onClose, onSaved }: TaskDialogProps) {
  const { t } = useTranslation("project");
  const ownId = useAuthStore((state) => state.user?.id);
  const { members } = useProjectMembers(project.id);
  // what the person began with: somebody else may change it meanwhile
  const [base, setBase] = useState(task);
  // The initial values are read once, at mounting. A later version of the task does not overwrite
  // what is being written; it enters the fields through takeTheirs alone.
  const [title, setTitle] = useState(task?.title ?? "");
  const [description, setDescription] = useState(task?.description ?? "");
  const [priority, setPriority] = useState<TaskPriority>(task?.priority ?? "medium");
  // A new task is offered to its author first. The id may be undefined when no user is loaded, and
  // the request then leaves the person out.
  const [personId, setPersonId] = useState(ownId);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState("");

  // Trimmed before comparing and sending, so blanks added at either end of the title or
  // description are not part of what is compared.
  const words = { title: title.trim(), description: description.trim(), priority };
  // When editing, these are the differences from the base; a new task has no base, so all of the
  // words count.
  const changes = base ? changedWords(base, words) : words;
  // For a new task the title and description count and the priority does not: choosing "high" in
  // an otherwise empty form leaves nothing worth guarding when the dialog closes.
  const isChanged = task ? Object.keys(changes).length > 0 : Boolean(words.title || words.description);
  // Compares the person's changes with what others changed since the same base. If the person
  // edits the title while somebody else raises the priority, the two can stand side by side;
  // differing edits to the same title are what the notice is for.
  const isOvertaken =
    task !== undefined && base !== undefined && isContested(changes, changedWords(base, task));
  // The base has to move together with the fields. With the old base, the other person's words
  // would still count as the person's own changes and the notice would stay. The task is certain
  // to exist here, because the button is drawn under isOvertaken, which requires it.
  const takeTheirs = () => {
    setBase(task);
    setTitle(task!.title);
    setDescription(task!.description);
    setPriority(task!.priority);
  };

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Stops a second submit while the first is under way, and a title made of blanks alone.
    if (isBusy || !title.trim()) return;
    // An edit that changes nothing ends without a request, so the task's version is not touched.
    if (task && Object.keys(changes).length === 0) return onClose();
    setIsBusy(true);
    setError("");
    try {
      // The expected version is that of the task as it stands now, not of the base. Changes by
      // others that have already arrived are therefore accepted, while a version not yet seen here
      // can still be told apart by the server.
      const saved = task
        ? await apiService.call(PROJECT_TASK.UPDATE(project.id, task.id), {
            method: "PATCH",
            // what the person left alone stays as others have it now
            body: { ...changes, expected_version: task.version },
          })
        : await apiService.call(PROJECT_TASK.CREATE(project.id), {
            body: { ...words, ...(personId && { responsible_user_id: personId }) },
          });
      // The store takes the saved record before onSaved runs, so a caller that opens or looks up
      // the task there finds the new state.
      useProjectTaskStore.getState().takeIn(saved);
      onSaved?.(saved);
      onClose();
    } catch (failure) {
      setError(failureText(failure, t("task.saveFailed", "任务没有保存，请重试")));
      // Cleared on failure only: the fields become usable again with everything the person wrote
      // still in them.
      setIsBusy(false);
    }
  };

  return (
    <WritingDialog
      onClose={onClose}
      isWritten={isChanged}
      isBusy={isBusy}
      closeLabel={t("common:close", "关闭")}
    >
      <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
        <DialogHeader>
          <DialogTitle>{task ? t("task.edit", "编辑任务") : t("createTitle", "新建项目任务")}</DialogTitle>
          {!task && (
            <DialogDescription>
              {t("createDescription", "明确目标并选择指派人；执行 Agent 由指派人接受任务后选择。")}
            </DialogDescription>
          )}
        </DialogHeader>
        {isOvertaken && (
          <StatusNotice
            tone="warning"
            title={t("settings.changed", "其他人刚刚修改了这些内容")}
            description={
              <>
                <span className="block font-semibold">{task!.title}</span>
                <span className="line-clamp-6 whitespace-pre-wrap">{task!.description}</span>
              </>
            }
            actions={<Button onClick={takeTheirs}>{t("settings.takeTheirs", "采用他们的")}</Button>}
          />
        )}
        <Field label={t("task.title", "任务")}>
          <Input
            value={title}
            maxLength={TITLE_LENGTH}
            disabled={isBusy}
            placeholder={t("task.titlePlaceholder", "要完成什么？")}
            onChange={({ target }) => setTitle(target.value)}
          />
        </Field>
        <Field label={t("createProjectDialog.descriptionLabel", "描述")}>
          <Textarea
            rows={5}
            value={description}
            maxLength={DESCRIPTION_LENGTH}
            disabled={isBusy}
            placeholder={t("task.descriptionPlaceholder", "期望的结果、时间和限制")}
            onChange={({ target }) => setDescription(target.value)}
          />
        </Field>
        <div className="flex gap-3">
          {!task && (
            <Field label={t("assignee", "指派人")} className="flex-1">
              <Select
                value={personId}
                onValueChange={setPersonId}
                disabled={isBusy}
                options={members
                  .filter(({ role }) => mayWork(role))
                  .map((member) => ({ value: member.user_id, label: nameOfMember(member) }))}
              />
            </Field>
          )}
          <Field label={t("priority", "优先级")} className="flex-1">
            <Select
              value={priority}
              onValueChange={setPriority}
              disabled={isBusy}
              options={TASK_PRIORITIES.map((value) => ({ value, label: priorityLabel(t, value) }))}
            />
          </Field>
        </div>
        {error && <StatusNotice tone="danger" description={error} />}
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {t("cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" disabled={!title.trim()} loading={isBusy}>
            {task ? t("settings.save", "保存") : t("createProjectDialog.create", "创建")}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}
