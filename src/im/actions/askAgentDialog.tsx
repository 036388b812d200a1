/*
 * Lets a person add a question to a message and hands both to askAgentAbout, which creates the
 * task, opens it and sends the message there. The dialog itself keeps only the question and
 * whether a request is under way. It closes after success; after a failure it stays open with the
 * question still in it, ready for another try.
 */
import { Bot } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Textarea } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AGENT_CONTEXT_LENGTH } from "../model/constants.ts";
import { type IMMessage, plainContent, summaryOf } from "../model/messages.ts";
import { askAgentAbout } from "./askAgent.ts";

const log = createLogger("KivChat");

export interface IMAskAgentDialogProps {
  isOpen: boolean;
  onClose: () => void;
  message: IMMessage;
}

/** What somebody wants to know of their agent about a message. */
export function IMAskAgentDialog({ isOpen, onClose, message }: IMAskAgentDialogProps) {
  const { t } = useTranslation("kivchat");
  const [question, setQuestion] = useState("");
  const [isBusy, setBusy] = useState(false);
  // Clears the question as well, because the state would outlive a dialog that is hidden but still
  // mounted, and turn up again at the next opening.
  const close = () => {
    setQuestion("");
    onClose();
  };
  const ask = async () => {
    // A second press while the first is under way would create a second task about the same
    // message.
    if (isBusy) return;
    // Read at the moment of pressing, so it is the agent selected now. Without one, nothing is
    // sent and the dialog stays open.
    const agentId = useAgentStore.getState().selectedAgent?.id;
    if (!agentId)
      return void toast({ title: t("agentRequired", "请先选择一个 Agent"), variant: "destructive" });
    setBusy(true);
    try {
      // The question may be empty after trimming, as it is optional. The call also throws when the
      // agent doesn't accept the message, so the lines below run only once it has.
      await askAgentAbout(message, agentId, question.trim());
      toast.success(t("agentTaskCreatedDescription", "源消息和回复已作为默认上下文带入。"), {
        title: t("agentTaskCreated", "已发送给 Agent"),
      });
      close();
    } catch (error) {
      // By now the task may exist already, since creating it, entering it and sending to it are
      // separate steps and each can fail.
      log.error("Failed to create Project Agent task from IM message", error);
      toast({ title: t("agentTaskCreateFailed", "发送给 Agent 失败"), variant: "destructive" });
    }
    // Reached after success and failure alike; otherwise the field and buttons would stay
    // disabled.
    setBusy(false);
  };
  const words = plainContent(message.content).trim();
  // Words and a file name go on two lines, such as "Please check" above "plan.md". A message
  // without words is shown by its summary instead.
  const source = words ? [words, message.metadata.file_name].filter(Boolean).join("\n") : summaryOf(message);
  return (
    <WritingDialog open={isOpen} onClose={close} isWritten={question.trim() !== ""} isBusy={isBusy}>
      <DialogHeader icon={<Bot />}>
        <DialogTitle>{t("agentTaskDialogTitle", "询问 Agent")}</DialogTitle>
        <DialogDescription>
          {t(
            "agentTaskDialogDescription",
            "源消息和回复线程会自动带入，你也可以补充更明确的问题、边界或产出要求。",
          )}
        </DialogDescription>
      </DialogHeader>
      <section className="rounded-card border border-line px-3 py-2">
        <h3 className="text-xs font-semibold text-muted">{t("agentTaskDialogSourceLabel", "默认上下文")}</h3>
        <p className="line-clamp-3 whitespace-pre-line">
          {source || t("agentTaskDialogSourceFallback", "将自动带入这条消息和它的回复线程。")}
        </p>
      </section>
      <Field label={t("agentTaskDialogAdditionalContextLabel", "补充上下文（可选）")}>
        <Textarea
          rows={5}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for these words
          autoFocus
          disabled={isBusy}
          maxLength={AGENT_CONTEXT_LENGTH}
          placeholder={t(
            "agentTaskDialogAdditionalContextPlaceholder",
            "例如：希望 Agent 优先验证哪句话、避开什么方向，或把回答限制成某种格式。",
          )}
          value={question}
          onChange={({ target }) => setQuestion(target.value)}
        />
      </Field>
      <DialogFooter>
        <span className="flex-1 text-xs text-faint tabular-nums">
          {question.length}/{AGENT_CONTEXT_LENGTH}
        </span>
        <Button disabled={isBusy} onClick={close}>
          {t("cancel", "取消")}
        </Button>
        <Button variant="primary" loading={isBusy} onClick={() => void ask()}>
          {t("agentTaskDialogConfirm", "发送并打开")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
