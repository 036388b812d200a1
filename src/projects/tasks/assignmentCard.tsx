/*
 * Shows where the handing over of a task stands, and lets the person responsible answer. The
 * branches run from the settled to the open: nothing once it is accepted or the work is over, then
 * a refusal, then a waiting note for others, and last the question itself. Both answers go through
 * one function and share the busy key from useTaskAction.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Field, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { useHasLeft } from "../queries.ts";
import type { TaskPart } from "./taskPage.tsx";
import { useTaskAction } from "./useTask.ts";

const REASON_LENGTH = 2_000;

/** Whether the person to whom it was given takes it. Nothing once they do. */
export function AssignmentCard({ project, task, isOwn }: TaskPart) {
  const { t } = useTranslation("project");
  const { busyKey, act } = useTaskAction();
  const [isDeclining, setIsDeclining] = useState(false);
  const [reason, setReason] = useState("");
  const { assignment_status: assignment, responsible_user: person, created_by: maker } = task;
  // False while the members are still loading, so a refused task first reads as declined and may
  // change to "left" afterwards.
  const hasLeft = useHasLeft(project.id, person.id);
  // A finished or cancelled task needs no answer, even if the assignment was still pending or
  // refused.
  const isOver = task.work_status === "done" || task.work_status === "cancelled";
  if (assignment === "accepted" || isOver) return null;

  // Names the action so that the matching button can show it is loading. A reason of blanks is
  // left out of the body: "  " gives { accept: false }, while " no time " gives the reason "no
  // time". The promise is returned so that the dialog can follow the refusal.
  const respond = (accept: boolean) =>
    act(accept ? "accept" : "decline", () =>
      apiService.call(PROJECT_TASK.RESPOND(project.id, task.id), {
        body: { accept, ...(reason.trim() && { reason: reason.trim() }) },
      }),
    );
  // Asked before isOwn, so others see the refusal too, with its reason if one was given. The
  // button to accept after all appears just for the person responsible.
  if (assignment === "rejected")
    return (
      <StatusNotice
        tone="warning"
        title={
          hasLeft
            ? t("assignment.left", "{{name}} 已不在 Project 中", { name: person.name })
            : t("assignment.declined", "{{name}} 没有接受这个任务", { name: person.name })
        }
        description={task.rejection_reason || t("assignment.declinedHint", "可以在属性中指派给其他成员。")}
        actions={
          isOwn && (
            <Button loading={busyKey === "accept"} onClick={() => void respond(true)}>
              {t("assignment.acceptAfterAll", "还是接受")}
            </Button>
          )
        }
      />
    );
  if (!isOwn)
    return (
      <StatusNotice
        tone="info"
        description={t("assignment.waits", "等待 {{name}} 确认", { name: person.name })}
      />
    );
  // Reached by the person responsible while their answer is outstanding. Declining opens the
  // dialog first and sends nothing until it is confirmed there; accepting is sent at once.
  return (
    <>
      <StatusNotice
        tone="info"
        title={t("assignment.asked", "{{name}} 请你负责这个任务", { name: maker.name })}
        actions={
          <>
            <Button disabled={busyKey !== null} onClick={() => setIsDeclining(true)}>
              {t("assignment.decline", "拒绝")}
            </Button>
            <Button variant="primary" loading={busyKey === "accept"} onClick={() => void respond(true)}>
              {t("invitations.accept", "接受")}
            </Button>
          </>
        }
      />
      <ConfirmDialog
        open={isDeclining}
        onOpenChange={setIsDeclining}
        title={t("assignment.declineTitle", "不接受这个任务？")}
        confirmText={t("assignment.decline", "拒绝")}
        onConfirm={() => respond(false)}
      >
        <Field label={t("assignment.reason", "原因（可选）")}>
          <Textarea
            rows={3}
            value={reason}
            maxLength={REASON_LENGTH}
            onChange={({ target }) => setReason(target.value)}
          />
        </Field>
      </ConfirmDialog>
    </>
  );
}
