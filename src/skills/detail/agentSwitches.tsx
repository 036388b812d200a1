/*
 * Shows the agents of one organisation, with a switch on each row for the given skill. The agents
 * come from the shared store, which is asked for newer ones when the list mounts. A row joins two
 * answers about its agent: the skills that the query reports for it, and a switch that the person
 * has pressed and that is still pending. The row sends nothing itself but hands the result to
 * SkillSwitch, along with the agent's id.
 */
import { useEffect, useMemo } from "react";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { createLogger } from "#src/services/log.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { type Agent, agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useAgentSkillsQuery } from "../catalog/queries.ts";
import { isWorkspaceSkill, skillKeyOf } from "../catalog/records.ts";
import { pendingKey, usePendingSwitches } from "../catalog/switches.ts";
import { SkillSwitch } from "../panel/skillSwitch.tsx";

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
  const { data: carried } = useAgentSkillsQuery(agent.id);
  // The key is the one that switchSkill writes for this agent, so a press shows here before the
  // query knows of it. A switch made without an agent has another key and doesn't show.
  const pending = usePendingSwitches((switches) => switches[pendingKey(skill, agent.id)]);
  const entry = carried?.find(({ skill_canonical_key }) => skill_canonical_key === skillKeyOf(skill));
  // nobody follows another text than the one that was switched on
  const isSame = !isWorkspaceSkill(skill) || entry?.content_hash === skill.meta?.["content_hash"];
  // A pending false counts as well, as ?? falls through on null and undefined alone: an enabled
  // entry shows as off right after the press. While the query loads there is no entry, so this is
  // false and the switch is disabled.
  const isOn = pending ?? (entry?.enabled === true && entry.user_enabled && isSame);
  return (
    <li className="flex h-8 items-center gap-2">
      <AgentAvatar avatar={agent.avatar} size={24} />
      <span className="min-w-0 flex-1 truncate">{agent.name}</span>
      <SkillSwitch
        skill={skill}
        organizationId={organizationId}
        agentId={agent.id}
        isOn={isOn}
        disabled={!carried}
        label={agent.name}
      />
    </li>
  );
}
