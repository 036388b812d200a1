import type { SkillRecord, SkillSource } from "#protocol/api/skills.ts";
import { humanizeSkillName, skillKeyToLocalSlug } from "#protocol/skills/names.ts";

const SOURCES: readonly string[] = ["platform", "app", "device", "workspace", "user"] satisfies SkillSource[];

/** The key by which requests, settings and agents name a skill. */
export const skillKeyOf = ({ skill_key, skill_id }: Pick<SkillRecord, "skill_key" | "skill_id">): string =>
  skill_key || skill_id || "";

/** The source from which a skill comes. Its key says that, too, where nothing else does. */
export function normalizeSkillSource({ source, skill_key = "" }: SkillRecord): SkillSource {
  const named = (source ?? skill_key.split(":", 1)[0]!).trim().toLowerCase();
  return SOURCES.includes(named) ? (named as SkillSource) : "user";
}

/** A skill's name as every list shows it. */
export function getSkillDisplayName(skill: Pick<SkillRecord, "display_name" | "name" | "skill_key">): string {
  const { display_name, name, skill_key = "" } = skill;
  return display_name?.trim() || name?.trim() || humanizeSkillName(skillKeyToLocalSlug(skill_key));
}

/** An app that others distribute is none of Norvane's own. */
const isFromMarket = (skill: SkillRecord) =>
  normalizeSkillSource(skill) === "app" && skill.distribution === "marketplace";

/** Whether a skill comes with Norvane, or with an app of it. */
export const isBuiltInSkill = (skill: SkillRecord): boolean =>
  ["platform", "app"].includes(normalizeSkillSource(skill)) && !isFromMarket(skill);

/** Lies on this computer alone: with a plug-in, or in a working folder. */
export const isLocalSkill = (skill: SkillRecord): boolean =>
  ["device", "workspace"].includes(normalizeSkillSource(skill));

export const isWorkspaceSkill = (skill: SkillRecord): boolean => normalizeSkillSource(skill) === "workspace";

/** Whether the person has made a skill, or taken it in. */
export const isOwnSkill = (skill: SkillRecord, userId: string | null | undefined): boolean =>
  normalizeSkillSource(skill) === "user" && Boolean(userId) && skill.user_id === userId;

export type SkillDetailKind =
  | "device_local"
  | "builtin"
  | "marketplace_installed"
  | "organization_skill"
  | "my_skill";

export function getSkillDetailKind(skill: SkillRecord, userId: string | null | undefined): SkillDetailKind {
  if (isLocalSkill(skill)) return "device_local";
  if (isBuiltInSkill(skill)) return "builtin";
  if (isFromMarket(skill)) return "marketplace_installed";
  if (skill.visibility === "organization") return "organization_skill";
  return isOwnSkill(skill, userId) ? "my_skill" : "marketplace_installed";
}

/** What the menu of a skill offers. */
export interface SkillActionFlags {
  canShowChangeCategory: boolean;
  canShowSaveAsCopy: boolean;
  canShowMakeTeamVisible: boolean;
  canShowRemoveFromOrg: boolean;
  canShowRemoveFromMine: boolean;
  canShowDelete: boolean;
}

export function getSkillActionFlags(
  skill: SkillRecord,
  userId: string | null | undefined,
  /** Whether sharing makes no sense, as somebody alone has nobody to share with. */
  isSharingBlocked = false,
  /** Whether the person runs the organisation: then they take out what others have shared with it, too. */
  runsOrganization = false,
): SkillActionFlags {
  const kind = getSkillDetailKind(skill, userId);
  const isOwn = isOwnSkill(skill, userId);
  const isShared = skill.visibility === "organization";
  return {
    canShowChangeCategory: isOwn && !isShared,
    canShowSaveAsCopy: !isOwn && normalizeSkillSource(skill) === "user" && kind !== "marketplace_installed",
    canShowMakeTeamVisible:
      !isSharingBlocked &&
      !isWorkspaceSkill(skill) &&
      ((isOwn && skill.visibility === "private") || kind === "device_local"),
    canShowRemoveFromOrg: (isOwn || runsOrganization) && isShared,
    canShowRemoveFromMine: skill.acquired === true && kind === "marketplace_installed",
    canShowDelete: isOwn && !isShared,
  };
}
