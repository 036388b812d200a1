import { useEffect, useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { type Agent, agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useAgentSkillsQuery } from "../catalog/queries.ts";
import { skillKeyOf } from "../catalog/records.ts";
import { pendingKey, switchSkill, usePendingSwitches } from "../catalog/switches.ts";

const log = createLogger("Skills");

/** Which agents carry the skill. */
export function AgentSwitches({ skill, organizationId }: { skill: SkillRecord; organizationId: string }) {
  const known = useAgentStore((state) => state.agents);
  const agents = useMemo(() => agentsOf(organizationId, known), [organizationId, known]);
  useEffect(() => {
    // those that the window knows can still get it
    useAgentStore
      .getState()
      .loadAgents(organizationId)
      .catch((error) => log.warn("no newer agents:", error));
  }, [organizationId]);
  return (
    <ul>
      {agents.map((agent) => (
        <AgentRow key={agent.id} agent={agent} skill={skill} organizationId={organizationId} />
      ))}
    </ul>
  );
}

function AgentRow({
  agent,
  skill,
  organizationId,
}: {
  agent: Agent;
  skill: SkillRecord;
  organizationId: string;
}) {
  const { t } = useTranslation("context");
  const { data: carried } = useAgentSkillsQuery(agent.id);
  const pending = usePendingSwitches((switches) => switches[pendingKey(skill, agent.id)]);
  const entry = carried?.find(({ skill_canonical_key }) => skill_canonical_key === skillKeyOf(skill));
  const isOn = pending ?? (entry?.enabled === true && entry.user_enabled);
  const toggle = async (next: boolean) => {
    try {
      await switchSkill({ organizationId, skill, isOn: next, agentId: agent.id });
    } catch (error) {
      toast.error(failureText(error, t("skills.toggleFailed", "Skill 状态切换失败")));
    }
  };
  return (
    <li className="flex h-8 items-center gap-2">
      <AgentAvatar avatar={agent.avatar} size={24} />
      <span className="min-w-0 flex-1 truncate">{agent.name}</span>
      <Switch
        aria-label={agent.name}
        checked={isOn}
        disabled={!carried}
        onCheckedChange={(next) => void toggle(next)}
      />
    </li>
  );
}
