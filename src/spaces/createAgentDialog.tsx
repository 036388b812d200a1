/*
 * Shows a dialog in which a person names a new agent, writes its rules and may start from a
 * template. Choosing a template fills in name and rules, which the person can then edit.
 * Submitting creates the agent through the store first, because its id is needed to attach the
 * template's skills, then reports success, hands the agent to the caller and asks to be closed. A
 * failed creation keeps the dialog open with its text, while a skill that can't be attached only
 * brings up a message.
 */
import { useQuery } from "@tanstack/react-query";
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { AgentTemplate } from "#protocol/api/agent.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AgentAvatar } from "./agentAvatar.tsx";
import { AGENT_NAME_LENGTH, AGENT_RULES_LENGTH, AgentApiService } from "./agentApi.ts";
import { templatesQuery } from "./agentTemplates.ts";
import { type Agent, useAgentStore } from "./useAgentStore.ts";

const log = createLogger("AgentCreate");

export interface CreateAgentDialogProps {
  organizationId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Called once the agent exists and the attempts to attach its skills have ended, whether they
   * worked or not, and before the dialog asks to be closed.
   */
  onCreated: (agent: Agent) => void;
}

/**
 * Closing only calls onOpenChange(false); the owner of `open` has to set it, and until then the
 * form stays mounted with its state.
 */
export function CreateAgentDialog({ open, onOpenChange, ...rest }: CreateAgentDialogProps) {
  return open && <NewAgentDialog {...rest} onClose={() => onOpenChange(false)} />;
}

interface NewAgentDialogProps extends Pick<CreateAgentDialogProps, "organizationId" | "onCreated"> {
  onClose: () => void;
}

/** Lives as long as the dialog is open, so that each opening starts empty. */
function NewAgentDialog({ organizationId, onCreated, onClose }: NewAgentDialogProps) {
  const [isBusy, setIsBusy] = useState(false);
  const { t } = useTranslation("space");
  const [template, setTemplate] = useState<AgentTemplate | null>(null);
  const [name, setName] = useState("");
  const [rules, setRules] = useState("");

  // Name and rules are each compared with the template chosen so far. With "Writer" chosen and the
  // name untouched, choosing "Editor" makes it "Editor" and taking the template back makes it
  // empty; a name changed to "My helper" outlives both.
  const begin = (next: AgentTemplate | null) => {
    // what the person has written by themselves stays
    if (name === (template?.name ?? "")) setName(next?.name ?? "");
    if (rules === (template?.custom_rules ?? "")) setRules(next?.custom_rules ?? "");
    setTemplate(next);
  };

  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // A name of blanks alone creates nothing; the submit button applies the same test.
    if (isBusy || !name.trim()) return;
    setIsBusy(true);
    try {
      // The template's own name and rules are not sent separately: they went through the inputs,
      // so what the person made of them counts. Empty rules go out as an empty string, and the
      // template's id, avatar and description only when one is chosen.
      const agent = await useAgentStore.getState().createAgent({
        organization_id: organizationId,
        name: name.trim(),
        custom_rules: rules.trim(),
        ...(template && {
          template_id: template.id,
          avatar: template.avatar,
          description: template.description,
        }),
      });
      // Rejected attachments are handled inside giveSkills, so they don't reach the catch below,
      // where an agent that exists would be reported as not created.
      await giveSkills(agent, template?.skill_keys ?? []);
      toast.success(t("agentCreate.success", "Agent 已就位"));
      onCreated(agent);
      onClose();
    } catch (error) {
      log.error("no agent was created:", error);
      toastFailure(error, t("agentCreate.failed", "创建失败，请重试"));
      // Only a failure unlocks the form. After a success it stays busy, so that no second submit
      // can create another agent before the dialog is gone.
      setIsBusy(false);
    }
  };
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={rules !== (template?.custom_rules ?? "")}
      isBusy={isBusy}
      closeLabel={t("common:close", "关闭")}
      className="max-w-[560px]"
    >
      <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
        <DialogHeader>
          <DialogTitle>{t("agentCreate.title", "开新分身")}</DialogTitle>
        </DialogHeader>
        <Templates chosenId={template?.id} isDisabled={isBusy} onChoose={begin} />
        <Field label={t("create.name", "名称")}>
          <Input
            value={name}
            maxLength={AGENT_NAME_LENGTH}
            disabled={isBusy}
            onChange={({ target }) => setName(target.value)}
          />
        </Field>
        <Field
          label={t("agentCreate.rules", "规则（可选）")}
          hint={t("agentCreate.rulesHint", "它在每个任务中都会遵守，对所有使用它的人有效")}
        >
          <Textarea
            value={rules}
            maxLength={AGENT_RULES_LENGTH}
            disabled={isBusy}
            onChange={({ target }) => setRules(target.value)}
          />
        </Field>
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {t("common:cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" disabled={!name.trim()} loading={isBusy}>
            {t("create.submit", "创建")}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}

/** The agent is there with or without them. What others have made, people switch on by themselves. */
async function giveSkills(agent: Agent, skillKeys: readonly string[]): Promise<void> {
  // Of "platform:a" and "other:b" only the first is attached; the second is passed over without a
  // message.
  const own = skillKeys.filter((key) => key.startsWith("platform:"));
  // The requests run side by side and each may finish whatever becomes of the others. Promise.all
  // would reject at the first failure instead.
  const answers = await Promise.allSettled(own.map((key) => AgentApiService.attachSkill(agent.id, key)));
  // Several failures give one message, with the reason of the first in the order of the keys, not
  // in time.
  const failed = answers.find((answer) => answer.status === "rejected");
  if (failed) toastFailure(failed.reason, i18n.t("context:skills.agentSkills.attachFailed", "添加失败"));
}

interface TemplatesProps {
  chosenId: string | undefined;
  isDisabled: boolean;
  onChoose: (template: AgentTemplate | null) => void;
}

/** Pressed again, a template is taken back. Without an answer of the server people begin with nothing. */
function Templates({ chosenId, isDisabled, onChoose }: TemplatesProps) {
  const { t } = useTranslation("space");
  // The list is empty while loading as well, so the group appears only when templates have
  // arrived, and the form can be used before that.
  const { data: templates = [] } = useQuery(templatesQuery());
  if (templates.length === 0) return null;
  return (
    <div
      role="group"
      aria-label={t("agentCreate.templates", "从模板开始")}
      className="grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2"
    >
      {templates.map((template) => {
        const isChosen = template.id === chosenId;
        return (
          <button
            key={template.id}
            type="button"
            aria-pressed={isChosen}
            disabled={isDisabled}
            onClick={() => onChoose(isChosen ? null : template)}
            className={cx(
              "flex items-center gap-2.5 rounded-card border p-2 text-left hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring",
              isChosen ? "border-muted bg-hover" : "border-line",
            )}
          >
            <AgentAvatar avatar={template.avatar} />
            <span className="min-w-0">
              <span className="block truncate font-semibold">{template.name}</span>
              <span className="line-clamp-2 text-sm text-muted">{template.description}</span>
            </span>
          </button>
        );
      })}
    </div>
  );
}
