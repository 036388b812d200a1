import type { SkillRecord } from "#protocol/api/skills.ts";
import { isBuiltInSkill, isLocalSkill, isOwnSkill, normalizeSkillSource } from "./records.ts";

/** The makers of skills, in the order of the tabs. */
export const SKILL_ORIGIN_FILTERS = ["mine", "organization", "builtin", "public_market"] as const;

export type SkillOriginFilter = "all" | (typeof SKILL_ORIGIN_FILTERS)[number];
export type SkillOriginGroup = (typeof SKILL_ORIGIN_FILTERS)[number] | "device";

type UserId = string | null | undefined;

export function getSkillOriginGroup(skill: SkillRecord, userId: UserId): SkillOriginGroup {
  if (isBuiltInSkill(skill)) return "builtin";
  if (isLocalSkill(skill)) return "device";
  if (normalizeSkillSource(skill) === "user" && skill.visibility === "organization") return "organization";
  return isOwnSkill(skill, userId) ? "mine" : "public_market";
}

export function matchesSkillOriginFilter(
  skill: SkillRecord,
  filter: SkillOriginFilter,
  userId: UserId,
  organizationId: UserId,
): boolean {
  if (filter === "all") return true;
  const group = getSkillOriginGroup(skill, userId);
  // one of another organisation, which its person has taken, is none of this one
  if (filter === "organization")
    return group === filter && Boolean(organizationId) && skill.organization_id === organizationId;
  // what lies on this computer is the person's own
  return filter === (group === "device" ? "mine" : group);
}
