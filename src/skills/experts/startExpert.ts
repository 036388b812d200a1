/*
 * Turns a chosen expert into an open task. Checks for a workspace and an agent come first, then
 * the agent gets the skill, the form is registered as a composer preset, and the task is opened
 * with that preset's id. Failures handled here end in a toast and false, so callers needn't report
 * them again.
 */
import { createExpertPreset, type Expert } from "#src/chat/runtime/experts.ts";
import { registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { AGENT_LAB, openAgentLab } from "#src/chat/sessions/openAgentLab.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { resolveWorkspaceSpaceId } from "#src/spaces/activeSpace.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { carryExpert } from "./offerExperts.ts";

const starts = singleFlight<boolean>();

/**
 * A new task in which the agent works as this expert, with a form that says what is wanted. A second press meanwhile is
 * the same start. What goes wrong is told; then it answers false.
 */
export const startExpert = (expert: Expert, chosen: Agent | null): Promise<boolean> =>
  starts.run("expert", async () => {
    const agent = chosen ?? useAgentStore.getState().selectedAgent;
    const { t } = i18n;
    const noWorkspace = () => {
      toast.error(t("context:experts.noWorkspace", "没有可用的工作空间来启动该专家"));
      return false;
    };
    if (!resolveWorkspaceSpaceId()) return noWorkspace();
    // The lab is opened before the agent is checked, so it needs none here and no skill is
    // attached for it.
    if (expert.id === AGENT_LAB) return openAgentLab() || noWorkspace();
    if (!agent) {
      toast.error(t("context:experts.noAgent", "没有可用的 Agent 来担任该专家"));
      return false;
    }
    try {
      const { id, name, skillKey } = expert;
      // Awaited before anything opens: if the skill can't be attached, the catch tells it and no
      // task appears.
      await carryExpert(skillKey, agent.id);
      const preset = createExpertPreset(expert);
      // Comes before openTaskWith, which is given only the preset's id.
      registerComposerPreset(preset);
      const triggerContext = { source: "expert_library", expert_id: id, skill_key: skillKey };
      const isOpen = openTaskWith({
        agent,
        expert: { id, name, skillKey },
        preset: { presetId: preset.id, triggerContext },
      });
      return isOpen || noWorkspace();
    } catch (error) {
      toast.error(failureText(error, t("context:experts.startFailed", "专家启动失败")));
      return false;
    }
  });
