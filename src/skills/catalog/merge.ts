import type { CarriedSkill, SkillRecord, VisibleSkills } from "#protocol/api/skills.ts";
import type { WorkspaceSkill } from "#protocol/host/skills.ts";
import { compareNames } from "#src/services/names.ts";
import { getSkillOriginGroup } from "./origins.ts";
import { getSkillDisplayName, isBuiltInSkill, isLocalSkill, skillKeyOf } from "./records.ts";

export interface SkillCatalogParts {
  /** The skills that lie on this computer. */
  device: readonly SkillRecord[];
  visible: VisibleSkills;
  /** The skills that the agent carries that is looked at; nothing while nobody knows. */
  carried?: readonly CarriedSkill[] | undefined;
  /** The skills of the working folder. */
  workspace?: { spaceId: string; spaceName: string; skills: readonly WorkspaceSkill[] } | undefined;
  userId: string | null | undefined;
}

/** All skills that there are for a person, each once, with what they and their agent have switched on. */
export function mergeSkillCatalog({ device, visible, carried, workspace, userId }: SkillCatalogParts) {
  const carriedByKey = carried && new Map(carried.map((entry) => [entry.skill_canonical_key, entry]));
  // of what comes with Norvane or lies here, this computer has the last word
  const elsewhere = visible.skills.filter((skill) => !isBuiltInSkill(skill) && !isLocalSkill(skill));
  const all = [
    ...[...device, ...elsewhere].map((skill) => withAgent(withGate(skill, visible.user_gates), carriedByKey)),
    ...(workspace?.skills ?? []).map((entry) =>
      workspaceSkillToRecord(entry, { ...workspace!, carried: carriedByKey?.get(entry.key) }),
    ),
  ];
  const once = new Map(all.toReversed().map((skill) => [skillKeyOf(skill), skill]));
  return [...once.values()].sort(
    (one, other) =>
      placeOf(one, userId) - placeOf(other, userId) ||
      compareNames(getSkillDisplayName(one), getSkillDisplayName(other)),
  );
}

function withGate(skill: SkillRecord, gates: VisibleSkills["user_gates"]): SkillRecord {
  return { ...skill, enabled: gates[skillKeyOf(skill)] ?? skill.enabled ?? isBuiltInSkill(skill) };
}

function withAgent(skill: SkillRecord, carried: Map<string, CarriedSkill> | undefined): SkillRecord {
  if (!carried) return skill;
  const entry = carried.get(skillKeyOf(skill));
  return { ...skill, installed: entry !== undefined, agent_enabled: entry?.enabled === true };
}

interface Finding {
  spaceId: string;
  spaceName: string;
  carried?: CarriedSkill | undefined;
}

/**
 * The record of a skill that stands in a working folder: it is on only in the very text that the person has switched
 * on.
 */
function workspaceSkillToRecord(
  entry: WorkspaceSkill,
  { spaceId, spaceName, carried }: Finding,
): SkillRecord {
  const { key, content_hash, rel_path, realpath, ...said } = entry;
  const wasOn = carried?.enabled === true && carried.user_enabled;
  const isSame = carried?.content_hash === content_hash;
  return {
    ...said,
    skill_id: key,
    skill_key: key,
    source: "workspace",
    path: entry.doc_path,
    enabled: wasOn && isSame,
    installed: carried !== undefined,
    agent_enabled: wasOn && isSame,
    meta: {
      from_workspace_scan: true,
      workspace_space_id: spaceId,
      workspace_space_name: spaceName,
      rel_path,
      content_hash,
      realpath,
      has_changed: wasOn && !isSame,
    },
  };
}

const ORDER = ["mine", "device", "organization", "builtin", "public_market"];

const placeOf = (skill: SkillRecord, userId: string | null | undefined) =>
  ORDER.indexOf(getSkillOriginGroup(skill, userId));
