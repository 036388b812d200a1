/*
 * Shows and edits two texts of an agent: the rules shared by everybody and the person's own.
 * RulesCard calls useRulesEditor once for each and spreads the result into RulesText, which draws
 * plain text or a text field. Typing goes to a draft in the workbench store, together with the
 * stored text it began from; saving sends the draft through useAgentStore and then drops it.
 * Comparing that base with the stored text reveals a change made by somebody else meanwhile.
 */
import { Pencil } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { UpdateAgentRequest } from "#protocol/api/agent.ts";
import { withRulesChanged } from "#src/automations/trackers.ts";
import { AGENT_RULES_LENGTH } from "#src/spaces/agentApi.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { NewerText } from "#src/spaces/newerText.tsx";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button } from "#src/ui/button.tsx";
import { Textarea } from "#src/ui/input.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { personalDraftId, useAgentsWorkbenchStore, useRulesDraft } from "../useAgentsWorkbenchStore.ts";

/** How the agent works for everybody, and below it what one person asks of it besides. */
export function RulesCard({ agent, mayChange }: AgentCardProps) {
  const { t } = useTranslation("settings");
  const rules = useRulesEditor(agent.id, agent, agent.custom_rules, "custom_rules");
  // Needs a draft id other than the agent's plain id, which the shared rules use; with one id for
  // both, the two texts would overwrite each other's draft.
  const personal = useRulesEditor(personalDraftId(agent.id), agent, agent.personal_rules, "personal_rules");
  return (
    <TitledCard
      title={t("myAgents.rulesTitle", "人设与规则")}
      action={mayChange && !rules.isEditing && <EditButton onClick={rules.edit} />}
    >
      <RulesText
        {...rules}
        label={t("myAgents.rulesTitle", "人设与规则")}
        placeholder={t("myAgents.rulesPlaceholder", "描述它的角色、语气和工作规则")}
        empty={
          mayChange
            ? t("myAgents.rulesHint", "它应该如何工作和回答")
            : t("myAgents.rulesNone", "还没有人为它写规则")
        }
      />
      <div className="border-t border-line">
        <div className="flex min-h-10 items-center gap-2 pt-2 pr-2 pl-4">
          <h4 className="text-sm font-semibold">{t("myAgents.personalRulesTitle", "只对我")}</h4>
          <span className="flex-1" />
          {!personal.isEditing && <EditButton onClick={personal.edit} />}
        </div>
        <RulesText
          {...personal}
          isSecond
          label={t("myAgents.personalRulesTitle", "只对我")}
          placeholder={t("myAgents.personalRulesPlaceholder", "例如：用中文回答，称呼我小李")}
          empty={t("myAgents.personalRulesHint", "它为你工作时还要遵守什么。别人看不到。")}
        />
      </div>
    </TitledCard>
  );
}

function EditButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation("settings");
  return (
    <Button size="small" icon={<Pencil size={14} aria-hidden />} onClick={onClick}>
      {t("myAgents.rulesEdit", "编辑")}
    </Button>
  );
}

interface RulesEditor {
  text: string;
  /**
   * True after a click on edit and also whenever a draft exists, so unsaved text comes back in an
   * open field.
   */
  isEditing: boolean;
  isSaving: boolean;
  /**
   * True when there is a draft. It shows the unsaved mark and enables the save button.
   */
  isChanged: boolean;
  /** What somebody else has saved since the person began to write. */
  newer: string | undefined;
  edit: () => void;
  write: (text: string) => void;
  /**
   * Throws the draft away and closes the field, so the stored text shows again.
   */
  drop: () => void;
  save: () => void;
}

/** Edits an agent's rules. What is typed stays on this computer until it is saved or dropped. */
function useRulesEditor(
  draftId: string,
  agent: Agent,
  stored: string,
  field: keyof Pick<UpdateAgentRequest, "custom_rules" | "personal_rules">,
): RulesEditor {
  const { t } = useTranslation("settings");
  const { id: agentId, organization_id: organizationId } = agent;
  const draft = useRulesDraft(draftId);
  const setRulesDraft = useAgentsWorkbenchStore((state) => state.setRulesDraft);
  // Kept apart from the draft, since the field is open before anything is typed and while the text
  // equals the stored one.
  const [isOpen, setIsOpen] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const drop = () => {
    setRulesDraft(draftId, null);
    setIsOpen(false);
  };
  // The base is the stored text from when the draft began. With base "A", draft "AB" and a stored
  // text that has since become "C", the draft is outdated, and "C" is offered as newer.
  const isOutdated = draft !== null && draft.base !== stored;
  const save = async () => {
    // The save button is disabled without a draft, but the keyboard shortcut still gets here; with
    // nothing to send, the field just closes.
    if (draft === null) return drop();
    setIsSaving(true);
    try {
      // the person has seen what stands there now
      const before = field === "custom_rules" && { rules_before: stored };
      // For personal rules before is false, and spreading false adds nothing. For the shared ones,
      // a draft " Be brief " over a stored "Be kind" sends custom_rules "Be brief" with
      // rules_before "Be kind".
      const update = () =>
        useAgentStore.getState().updateAgent(agentId, { [field]: draft.text.trim(), ...before });
      // Only a change to the shared rules goes through withRulesChanged; personal ones are updated
      // directly.
      await (before ? withRulesChanged(agent, update) : update());
      toast.success(t("myAgents.rulesSaveSuccess", "规则已保存"));
      // Comes after the update, so a rejected save skips it and the typed text survives.
      drop();
    } catch (error) {
      toastFailure(error, t("myAgents.rulesSaveFailed", "规则保存失败，请重试"));
      // Fetches the agent again after a failure. If the stored text turns out to differ from the
      // draft's base, it appears as newer, and the next save sends it as rules_before.
      await useAgentStore.getState().refreshAgent(agentId, organizationId);
    } finally {
      setIsSaving(false);
    }
  };
  // The draft's text is chosen with ??, so a field emptied on purpose stays empty instead of
  // falling back to the stored text.
  return {
    text: draft?.text ?? stored,
    isEditing: isOpen || draft !== null,
    isSaving,
    isChanged: draft !== null,
    newer: isOutdated ? stored : undefined,
    edit: () => setIsOpen(true),
    // Typing one's way back to the stored text removes the draft, and with it the unsaved mark.
    // Otherwise the first base is kept: taking the current stored text at each key press would
    // hide what somebody else saved in between.
    write: (text) => setRulesDraft(draftId, text === stored ? null : { text, base: draft?.base ?? stored }),
    drop,
    save: () => void save(),
  };
}

interface RulesTextProps extends RulesEditor {
  label: string;
  placeholder: string;
  empty: ReactNode;
  /** Whether the text's heading stands close above it. */
  isSecond?: boolean;
}

function RulesText({
  text,
  isEditing,
  isSaving,
  isChanged,
  newer,
  edit,
  write,
  drop,
  save,
  label,
  placeholder,
  empty,
  isSecond = false,
}: RulesTextProps) {
  const { t } = useTranslation("settings");
  const hintId = useId();
  const space = isSecond ? "px-4 pb-3" : "px-4 py-3";
  // An empty text counts as none and shows the hint in its place.
  if (!isEditing)
    return text ? (
      <p className={`${space} break-words whitespace-pre-wrap`}>{text}</p>
    ) : (
      <p className={`${space} text-muted`}>{empty}</p>
    );
  // A draft left from before opens the field without taking the focus. Focusing it calls edit, so
  // the field stays open even if typing then removes the draft.
  return (
    <div className={`${space} flex flex-col gap-2`}>
      <Textarea
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
        autoFocus={!isChanged}
        autoGrow
        aria-label={label}
        aria-describedby={hintId}
        value={text}
        maxLength={AGENT_RULES_LENGTH}
        placeholder={placeholder}
        disabled={isSaving}
        className="max-h-[50vh]! min-h-28"
        onFocus={edit}
        onChange={({ target }) => write(target.value)}
        onKeyDown={(event) => {
          // Plain Enter still starts a new line; with Ctrl or the Meta key it saves.
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          save();
        }}
      />
      <NewerText text={newer} />
      <div className="flex items-center justify-end gap-2">
        <span id={hintId} className="mr-auto text-sm text-warning">
          {isChanged && t("myAgents.unsaved", "未保存")}
        </span>
        <Button variant="ghost" disabled={isSaving} onClick={drop}>
          {t("myAgents.cancel", "取消")}
        </Button>
        <Button disabled={!isChanged} loading={isSaving} onClick={save}>
          {t("myAgents.rulesSave", "保存规则")}
        </Button>
      </div>
    </div>
  );
}
