/*
 * Creates or edits an automation in a dialog. Edits gather in one form state, which problemIn
 * checks and requestOf turns into the request when the person submits. An edit is sent with the
 * edition it began from. If that is out of date, the newer record is merged into the form and
 * shown beside it, and the next save builds on that record. After a save the automation is
 * confirmed for this computer before the dialog closes.
 */
import { Sparkles } from "lucide-react";
import { type FormEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { TRACKER, type TrackerRecord } from "#protocol/api/tracker.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { effectiveMode, useApprovalLimits } from "#src/chat/runtime/approvalLimits.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useUnsavedQuestion } from "#src/shell/useUnsavedQuestion.tsx";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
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
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { confirmHere, refreshAutomations } from "../trackers.ts";
import { describeTriggerFrequency } from "../model/triggerFrequency.ts";
import { ScheduleFields } from "./scheduleFields.tsx";
import {
  followOther,
  formOf,
  newForm,
  problemIn,
  requestOf,
  type TrackerFormState,
  type TrackerInitialValues,
} from "./trackerForm.ts";

const log = createLogger("AutomationForm");

interface CreateTrackerDialogProps {
  /**
   * Its presence decides between editing and creating: title, buttons, toast and request all
   * follow it.
   */
  editTask?: TrackerRecord;
  /**
   * Counts only for a new automation; when editTask is given it is ignored.
   */
  initial?: TrackerInitialValues;
  open: boolean;
  onClose: () => void;
}

/** What an agent shall do by itself, and when. Who saves it has read it, and so confirms it for this computer. */
export default function CreateTrackerDialog({
  editTask,
  initial = {},
  open,
  onClose,
}: CreateTrackerDialogProps) {
  const { t } = useTranslation(["kivtracker", "common"]);
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  // The initial state is read on the first render only. Another editTask or initial given to the
  // same mounted dialog doesn't change the form, so a different automation needs a fresh mount.
  const [form, setForm] = useState(() => (editTask ? formOf(editTask) : newForm(withPlace(initial))));
  // The same object as the first form. Each change makes a new object, so comparing the two by
  // identity tells whether anything was touched, even when the person has typed the old words
  // again.
  const [begun] = useState(form);
  const unsaved = useUnsavedQuestion(() => form !== begun, onClose);
  /** The automation from which the person began, and what another window has made of it since. */
  const [base, setBase] = useState(editTask);
  // Set only after a conflict; while it is set, the notice with the other wording is shown.
  const [other, setOther] = useState<TrackerRecord | null>(null);
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  // Merges into the latest state rather than the rendered one, so two changes in the same tick
  // don't undo each other. An old error goes away as soon as the person edits.
  const change = (changes: Partial<TrackerFormState>) => {
    setForm((before) => ({ ...before, ...changes }));
    setError("");
  };

  // Checks run before anything is sent, and the first problem ends the attempt. The dialog closes
  // only when both the save and the confirmation have succeeded; after a failure it stays open
  // with what the person has written.
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The form can also be submitted with the Enter key, so the button's loading state alone isn't
    // relied on against sending twice.
    if (isBusy) return;
    const problem = problemIn(form);
    // The problem's code is the last part of the translation key, so a new FormProblem needs a
    // text under createDialog.errors.
    if (problem) return setError(t(`createDialog.errors.${problem}`));
    if (!organizationId) return setError(t("createDialog.errors.noOrganization", "请先选择组织"));
    setIsBusy(true);
    setError("");
    try {
      // Uses base and not editTask: after a conflict base is the newer record, and its edition is
      // the one the server expects.
      const saved = await save(organizationId, form, base);
      if (!editTask) tellCreated(saved);
      await confirmHere(saved);
      onClose();
    } catch (failure) {
      // Only an edit can be merged. A new automation has no base, so any failure of it is simply
      // told.
      if (base && errorCodeOf(failure) === "VERSION_CONFLICT") await showOther(base);
      else tellFailure(failure);
    } finally {
      setIsBusy(false);
    }
  };

  /** Shows what others have written meanwhile: both wordings stand there until the person decides. */
  async function showOther(before: TrackerRecord) {
    // Example: the person changed the instructions while another window changed the name. The form
    // then holds the person's instructions and the other name. Since base becomes their record,
    // the next save carries their edition and passes unless somebody has saved yet again. If
    // loading fails, form and base stay as they were.
    try {
      const theirs = await apiService.call(TRACKER.DETAIL(before.id));
      setForm((mine) => followOther(mine, before, theirs));
      setBase(theirs);
      setOther(theirs);
    } catch (failure) {
      tellFailure(failure);
    }
  }

  function tellFailure(failure: unknown) {
    // The log keeps the raw failure, while the person reads a translated text.
    log.error("an automation was not saved:", failure);
    setError(failureText(failure, t("createDialog.errors.submitFailed", "保存失败，请稍后重试")));
  }

  function tellCreated({ trigger_type, schedule_config, workspace_id }: TrackerRecord) {
    // Has to look at the saved record's workspace: where another computer runs it, the
    // confirmation made here doesn't count there, so the warning takes the place of the success
    // message.
    const elsewhere = toConfirmElsewhere(workspace_id);
    if (elsewhere) return void toast.warning(elsewhere);
    // A schedule that runs very often is named in the toast, so that the person notices it at
    // once.
    const { summary, isHighFrequency } = describeTriggerFrequency(trigger_type, schedule_config, t);
    toast.success(
      isHighFrequency
        ? t("detail.highFrequencyToast", "已启用 · {{summary}}", { summary })
        : t("toast.createdAndActivated", "已创建并启用"),
    );
  }

  // A request to close is dropped while a save is running and otherwise goes through
  // unsaved.leave, which can ask about changes first. The parent still decides through open; the
  // dialog only calls onClose.
  return (
    <Dialog open={open} onOpenChange={(next) => !next && !isBusy && unsaved.leave()}>
      <DialogContent closeLabel={t("common:close", "关闭")} className="flex max-w-[560px] flex-col">
        <form onSubmit={(event) => void submit(event)} noValidate className="flex min-h-0 flex-col gap-4">
          <DialogHeader>
            <DialogTitle>
              {editTask
                ? t("createDialog.editTitle", "编辑自动化任务")
                : t("panel.createTask", "新建自动化任务")}
            </DialogTitle>
            <DialogDescription>
              {t("createDialog.hint", "工作空间所在的电脑开着 Norvane 时才会执行。")}
            </DialogDescription>
          </DialogHeader>
          <DialogScrollBody className="flex flex-col gap-4">
            <Field label={t("createDialog.name", "名称")} required>
              <Input
                // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
                autoFocus
                value={form.name}
                maxLength={200}
                disabled={isBusy}
                onChange={({ target }) => change({ name: target.value })}
              />
            </Field>
            <Field label={t("createDialog.instructions", "任务指令")} required>
              <Textarea
                autoGrow
                className="max-h-[30vh]! min-h-20"
                value={form.instructions}
                maxLength={20_000}
                placeholder={t(
                  "createDialog.instructionsPlaceholder",
                  "例如：检查网站上的所有链接，只报告失效的",
                )}
                disabled={isBusy}
                onChange={({ target }) => change({ instructions: target.value })}
              />
            </Field>
            <PlaceFields form={form} organizationId={organizationId} onChange={change} />
            <ScheduleFields form={form} onChange={change} />
            <Field label={t("createDialog.description", "说明（可选）")}>
              <Input
                value={form.description}
                maxLength={2_000}
                disabled={isBusy}
                onChange={({ target }) => change({ description: target.value })}
              />
            </Field>
          </DialogScrollBody>
          {other && (
            <StatusNotice
              tone="warning"
              title={t("createDialog.changedElsewhere", "此任务刚刚在别处被修改，你的内容尚未保存")}
              description={
                <span className="block max-h-32 overflow-y-auto">
                  <span className="block font-semibold">{other.name}</span>
                  <span className="block whitespace-pre-wrap">{other.instructions}</span>
                  <span className="block">
                    {describeTriggerFrequency(other.trigger_type, other.schedule_config, t).summary}
                  </span>
                  <span className="block">{other.description}</span>
                </span>
              }
              actions={
                <Button
                  disabled={isBusy}
                  onClick={() => {
                    // Gives up the person's own wording for the whole other record. base is
                    // already that record since the conflict, so only the form and the notice have
                    // to change.
                    setForm(formOf(other));
                    setOther(null);
                  }}
                >
                  {t("createDialog.useOther", "采用那一版")}
                </Button>
              }
            />
          )}
          <p role="alert" className="text-sm text-danger empty:hidden">
            {error}
          </p>
          <DialogFooter>
            {!editTask && (
              <Button
                variant="ghost"
                icon={<Sparkles size={14} aria-hidden />}
                disabled={isBusy}
                className="mr-auto -ml-3"
                onClick={() => askAgentToCreateTracker(form.instructions || form.name) && onClose()}
              >
                {t("createDialog.askAgent", "让 Agent 来创建")}
              </Button>
            )}
            <Button disabled={isBusy} onClick={onClose}>
              {t("common:cancel", "取消")}
            </Button>
            <Button type="submit" variant="primary" loading={isBusy}>
              {editTask ? t("common:save", "保存") : t("createDialog.submit", "创建并启用")}
            </Button>
          </DialogFooter>
        </form>
        {unsaved.question}
      </DialogContent>
    </Dialog>
  );

  /** Has an agent create an automation in a new task, with words that the person can still change. */
  function askAgentToCreateTracker(need: string): boolean {
    // The prompt is put together from a fixed beginning and, if there is one, the person's need.
    // With blank words rest is an empty string, which the filter drops, so no empty paragraph is
    // left at the end.
    const beginning = t("createDialog.agentPrompt", "帮我创建一个自动化任务。");
    const rest =
      need.trim() && t("createDialog.agentPromptNeed", "我的需求：\n{{need}}", { need: need.trim() });
    // The result tells the button whether to close the dialog: on false it stays open and nothing
    // written is lost.
    return openTaskWith({ prompt: [beginning, rest].filter(Boolean).join("\n\n") });
  }
}

interface PlaceFieldsProps {
  form: TrackerFormState;
  /**
   * Undefined as long as no organization is in effect; then the lists are asked for with null or
   * an empty id, and submitting is refused.
   */
  organizationId: string | undefined;
  onChange: (changes: Partial<TrackerFormState>) => void;
}

/** Who works, and where. */
function PlaceFields({ form, organizationId, onChange }: PlaceFieldsProps) {
  const { t } = useTranslation("kivtracker");
  const agents = useAgentStore((state) => state.agents);
  const spaces = useSpaceStore((state) => state.spaces);
  // Loads again when the organization changes. A failure is only logged, because the select can
  // still offer the agents already in the store.
  useEffect(() => {
    if (organizationId)
      useAgentStore
        .getState()
        .loadAgents(organizationId)
        .catch((error) => log.warn("the agents are those that this window knows:", error));
  }, [organizationId]);
  // Asks what "auto" comes to under the limits of the chosen workspace. If even that means asking
  // each time, the hint says so, since an automation would stand still until somebody answers.
  const asksAlways = effectiveMode("auto", useApprovalLimits(form.workspaceId)) === "always_ask";
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Field label={t("createDialog.agent", "Agent")} required>
        <Select
          value={form.agentId ?? undefined}
          placeholder={t("createDialog.choose", "请选择")}
          onValueChange={(agentId) => onChange({ agentId })}
          options={agentsOf(organizationId ?? null, agents).map(({ id, name, avatar }) => ({
            value: id,
            label: name,
            icon: <AgentAvatar avatar={avatar} size={16} />,
          }))}
        />
      </Field>
      <Field
        label={t("panel.columns.workspace", "工作空间")}
        // else its person finds it waiting in the morning
        hint={
          toConfirmElsewhere(form.workspaceId) ??
          (form.workspaceId && asksAlways && t("createDialog.asksAlways", "在这里，每次更改前都会先问你。"))
        }
        required
      >
        <Select
          value={form.workspaceId ?? undefined}
          placeholder={t("createDialog.choose", "请选择")}
          onValueChange={(workspaceId) => onChange({ workspaceId })}
          options={workspacesOf(spaces, organizationId ?? "").map(({ id, name }) => ({
            value: id,
            label: name,
          }))}
        />
      </Field>
    </div>
  );
}

/** Which words an agent follows by itself, each computer knows for itself. */
function toConfirmElsewhere(workspaceId: string | null): string | undefined {
  // Gives words only when another computer controls the workspace. Both the hint below the
  // workspace field and the toast after creating use it, so they agree. An unknown device name is
  // replaced by a general one.
  const { isRemoteViewer, controlDeviceName } = resolveSpaceExecutionControl(workspaceId);
  if (!isRemoteViewer) return undefined;
  return i18n.t(
    "kivtracker:createDialog.confirmElsewhere",
    "请在「{{device}}」上确认此任务，否则 Agent 每一步都会先询问。",
    { device: controlDeviceName ?? i18n.t("kivtracker:createDialog.otherDevice", "另一台电脑") },
  );
}

/** Puts a new automation where the person is, with who works for them there. */
function withPlace(initial: TrackerInitialValues): TrackerInitialValues {
  // The spread comes last, so what the caller gives wins over the current selection. That holds
  // for an explicit null too, which leaves the field empty.
  return {
    agentId: useAgentStore.getState().selectedAgent?.id ?? null,
    workspaceId: useSpaceStore.getState().selectedSpace?.id ?? null,
    ...initial,
  };
}

/**
 * Relies on problemIn having passed: agent and workspace are asserted to be there, not checked
 * again. The editTask given here is the dialog's base, which may be newer than the record it was
 * opened with.
 */
async function save(
  organizationId: string,
  form: TrackerFormState,
  editTask: TrackerRecord | undefined,
): Promise<TrackerRecord> {
  // The expected edition lets the server refuse an edit that builds on an older record; that
  // refusal comes back as VERSION_CONFLICT. A new automation has none to send.
  const body = { ...requestOf(form, !editTask), ...(editTask && { expected_edition: editTask.edition }) };
  const saved = editTask
    ? await apiService.call(TRACKER.UPDATE(editTask.id), { method: "PUT", body })
    : await apiService.call(TRACKER.CREATE(organizationId, form.workspaceId!), { body });
  // Not awaited: the record is saved already, and the lists may catch up while the dialog goes on.
  void refreshAutomations();
  return saved;
}
