/*
 * A switch for one skill that passes each change to switchSkill and tells the person when that
 * fails. It keeps no state of its own: what it shows is the isOn it is given.
 */
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { labelled } from "#src/services/phrases.ts";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { getSkillDisplayName, skillKeyOf } from "../catalog/records.ts";
import { switchSkill } from "../catalog/switches.ts";

interface SkillSwitchProps {
  skill: SkillRecord;
  organizationId: string;
  /** The agent for whom the skill is switched; without one for all that carry it. */
  agentId: string | null;
  /**
   * Comes from the skill's record, so the parent must render again with fresh data for a change to
   * show.
   */
  isOn: boolean;
  disabled?: boolean;
  /** The switch's name, where something else than the skill stands beside it. */
  label?: string;
}

const log = createLogger("Skills");

export function SkillSwitch({ skill, organizationId, agentId, isOn, disabled, label }: SkillSwitchProps) {
  const { t } = useTranslation("context");
  // Catches the failure itself, because the switch below drops the promise with void and nobody
  // else would hear of it.
  const change = async (next: boolean) => {
    try {
      // Awaited inside the try, or a rejection would slip past the catch.
      await switchSkill({ organizationId, skill, isOn: next, agentId });
    } catch (error) {
      log.error("a skill was not switched:", { agentId, key: skillKeyOf(skill), error });
      toast.error(failureText(error, t("skills.toggleFailed", "Skill 状态切换失败")));
    }
  };
  return (
    <Switch
      aria-label={label ?? labelled(t("skills.configEnabled", "启用"), getSkillDisplayName(skill))}
      checked={isOn}
      disabled={disabled}
      onCheckedChange={(next) => void change(next)}
    />
  );
}
