import { create } from "zustand";
import { AGENT } from "#protocol/api/agent.ts";
import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { type ById, without } from "#src/services/byId.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { refreshSkills } from "./keys.ts";
import { isWorkspaceSkill, skillKeyOf } from "./records.ts";

/** What the person has just switched, until the lists say the same. */
export const usePendingSwitches = create<ById<boolean>>()(() => ({}));

registerStoreReset("skill-switches", usePendingSwitches);

const changes = keyedQueue();

interface SkillSwitch {
  organizationId: string;
  skill: SkillRecord;
  isOn: boolean;
  /** The agent for which alone the skill is switched; without one for all that carry it. */
  agentId?: string | null;
}

/** Shows at once, and goes back when the server refuses. Fails like the request. */
export function switchSkill(change: SkillSwitch): Promise<void> {
  const key = pendingKey(change.skill, change.agentId);
  usePendingSwitches.setState({ [key]: change.isOn });
  return changes(key, async () => {
    try {
      await send(change);
      await refreshSkills();
    } finally {
      // whoever has switched it again meanwhile sees that
      if (usePendingSwitches.getState()[key] === change.isOn)
        usePendingSwitches.setState((pending) => without(pending, key), true);
    }
  });
}

async function send({ organizationId: organization_id, skill, isOn, agentId }: SkillSwitch) {
  const key = skillKeyOf(skill);
  const hash = skill.meta?.["content_hash"];
  // only to show later what has changed since
  if (isOn && isWorkspaceSkill(skill))
    await norvane()
      ?.skill?.approve?.({ organizationId: organization_id, skillKey: key })
      .catch(() => undefined);
  const text = isWorkspaceSkill(skill) && typeof hash === "string" ? { content_hash: hash } : {};
  if (agentId && isOn)
    await apiService.call(AGENT.ATTACH_SKILL(agentId), { body: { skill_canonical_key: key, ...text } });
  else if (agentId)
    await apiService.call(AGENT.UPDATE_SKILL(agentId, key), { method: "PATCH", body: { enabled: false } });
  else if (isOn) await apiService.call(SKILLS.ENABLE(key), { body: { organization_id, ...text } });
  else await apiService.call(SKILLS.DISABLE(key), { body: { organization_id, remove: false } });
}

export const pendingKey = (skill: SkillRecord, agentId?: string | null): string =>
  `${agentId ?? ""} ${skillKeyOf(skill)}`;

export function withPendingSwitches(
  skills: readonly SkillRecord[],
  agentId: string | null,
  pending: ById<boolean>,
): SkillRecord[] {
  return skills.map((skill) => {
    const own = pending[pendingKey(skill)];
    const forAgent = agentId ? pending[pendingKey(skill, agentId)] : undefined;
    if (own === undefined && forAgent === undefined) return skill;
    // what an agent gets is on for its person, too; one of a working folder is on for that agent alone
    const enabled = forAgent === true || (forAgent === false && isWorkspaceSkill(skill)) ? forAgent : own;
    return {
      ...skill,
      ...(enabled !== undefined && { enabled }),
      ...(forAgent !== undefined && { agent_enabled: forAgent, installed: true }),
    };
  });
}
