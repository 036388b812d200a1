/*
 * Shows one skill that an agent carries, with its origin, whatever holds it back, and the controls
 * to detach or switch it. The link tells whether agent and person have it on; the record gives the
 * name and tells whether the text has changed since. Opening and detaching go to the callbacks,
 * while the switch gets the ids of the agent and its organisation.
 */
import { Undo2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { CarriedSkill, SkillRecord } from "#protocol/api/skills.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { getSkillDisplayName } from "../catalog/records.ts";
import { SkillSign } from "../panel/skillSign.tsx";
import { SkillSource } from "../panel/skillSourceBadge.tsx";
import { SkillSwitch } from "../panel/skillSwitch.tsx";

interface CarriedSkillRowProps {
  link: CarriedSkill;
  skill: SkillRecord;
  userId: string | undefined;
  /** What the skill needs from the person. */
  notice: string | undefined;
  /**
   * Without it the name is a disabled button, but the skill can still be detached.
   */
  onOpen: (() => void) | undefined;
  agent: Agent;
  onDetach: () => void;
}

export function CarriedSkillRow({
  link,
  skill,
  userId,
  notice,
  onOpen,
  agent,
  onDetach,
}: CarriedSkillRowProps) {
  const { t } = useTranslation("context");
  const name = getSkillDisplayName(skill);
  // nobody follows another text than the one that was switched on
  const isOn = link.enabled && link.user_enabled && skill.meta?.["has_changed"] !== true;
  // Either false or the text to show, so the notice gets its turn only while the person's own
  // switch is on. With user_enabled false and a notice of "Needs a key", the row shows the gate's
  // text alone, and the switch is disabled.
  const gate = !link.user_enabled && t("skills.agentSkills.userGateOff", "总闸关");
  // The name button's after layer covers the whole row, because the root is its nearest positioned
  // ancestor, so a click beside the name opens the skill, too. The controls need their own
  // relative box, later in the markup, to lie above that layer and get their clicks.
  return (
    <div className="group/skill relative flex min-h-11 items-center gap-3 pr-2 pl-4 hover:bg-hover">
      <SkillSign skill={skill} />
      <div className={cx("min-w-0 flex-1", !isOn && "text-muted")}>
        <button
          type="button"
          disabled={!onOpen}
          onClick={onOpen}
          className="block max-w-full truncate text-left outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
        >
          {name}
        </button>
        <div className="truncate text-sm text-muted">
          <SkillSource skill={skill} userId={userId} />
          {(gate || notice) && (
            <span
              className="text-warning"
              title={
                gate
                  ? t("skills.agentSkills.userGateOffTooltip", "技能库总闸已关闭，不会注入；请先在技能库打开")
                  : undefined
              }
            >
              {" · "}
              {gate || notice}
            </span>
          )}
        </div>
      </div>
      <div className="relative flex items-center gap-1">
        <IconButton
          size="small"
          label={t("skills.agentSkills.detachAction", "收回")}
          className="opacity-0 group-hover/skill:opacity-100 focus-visible:opacity-100"
          onClick={onDetach}
        >
          <Undo2 size={14} />
        </IconButton>
        <SkillSwitch
          skill={skill}
          organizationId={agent.organization_id}
          agentId={agent.id}
          isOn={isOn}
          disabled={!link.user_enabled}
        />
      </div>
    </div>
  );
}
