import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { refreshSkills } from "../catalog/keys.ts";
import { getSkillDisplayName, isOwnSkill, skillKeyOf } from "../catalog/records.ts";
import { baseSlugOf, snapshotSlugOf } from "../catalog/snapshots.ts";
import { hasDraft } from "../editor/drafts.ts";
import { type SharedSkill, shareSkillToOrganization } from "./shareSkill.ts";

/** Where something happens to a skill, and who does it. All of these fail like the request. */
export interface SkillPlace {
  organizationId: string;
  userId: string;
  /** All skills that the person sees. */
  skills: readonly SkillRecord[];
}

export async function shareSkill(
  skill: SkillRecord,
  { organizationId, userId, skills }: SkillPlace,
): Promise<SharedSkill> {
  try {
    const shared = await shareSkillToOrganization({
      skill,
      organizationId,
      currentUserId: userId,
      organizationSkills: skills,
      reloadSkills: async () => (await apiService.call(SKILLS.VISIBLE(organizationId))).skills,
      collectFiles: () => norvane()!.skill!.collect!({ organizationId, skillKey: skillKeyOf(skill) }),
      createSkill: async (body) => (await apiService.call(SKILLS.CREATE, { body })).skill,
      publishSkill: async (id, body) => (await apiService.call(SKILLS.PUBLISH(id), { body })).skill,
      deleteSkill: async (id) => void (await apiService.call(SKILLS.DELETE(id), { method: "DELETE" })),
    });
    const { skill_id, skill_key } = shared.skill;
    // its author goes on with their own: both would be the same to an agent
    if (!skills.some((one) => one.skill_id === skill_id)) {
      const body = { organization_id: organizationId, remove: false };
      await apiService.call(SKILLS.DISABLE(skill_key!), { body });
    }
    return shared;
  } finally {
    await refreshSkills();
  }
}

/**
 * Colleagues have it no longer. Where its author has the skill from which it was made, nothing of it stays but what they
 * have written in the copy itself.
 */
export async function unshareSkill(skill: SkillRecord, place: SkillPlace): Promise<void> {
  const { userId, skills } = place;
  const isOwn = isOwnSkill(skill, userId);
  const hasOriginal = skills.some(
    (one) =>
      isOwn &&
      one !== skill &&
      (isOwnSkill(one, userId) || one.source === "device") &&
      snapshotSlugOf(one) === skill.slug,
  );
  if (hasOriginal && !(await hasOwnWords(skill, place))) return deleteSkill(skill, place);
  await apiService.call(SKILLS.SET_VISIBILITY(skill.skill_id!), {
    method: "PATCH",
    body: { visibility: "private" },
  });
  await refreshSkills();
}

/** Whether the person has changed a copy: published, saved on this computer, or still in the editor. */
async function hasOwnWords(copy: SkillRecord, { organizationId }: SkillPlace): Promise<boolean> {
  const skillKey = skillKeyOf(copy);
  if (hasDraft(skillKey)) return true;
  const [{ versions }, changed] = await Promise.all([
    apiService.call(SKILLS.VERSIONS(copy.skill_id!)),
    norvane()?.skill?.changed?.({ organizationId, skillKeys: [skillKey] }) ?? [],
  ]);
  return changed.length > 0 || versions.some(({ is_copy }) => !is_copy);
}

/** The copy that the person has made of somebody else's skill; else a new one. */
export async function saveSkillAsCopy(
  skill: SkillRecord,
  { organizationId, userId, skills }: SkillPlace,
): Promise<SkillRecord> {
  const isCopy = (one: SkillRecord) =>
    isOwnSkill(one, userId) &&
    one.visibility === "private" &&
    baseSlugOf(one) === baseSlugOf(skill) &&
    getSkillDisplayName(one) === getSkillDisplayName(skill);
  const known = skills.find(isCopy);
  if (known) return known;
  const body = { organization_id: organizationId, source_skill_id: skill.skill_id! };
  const copy = (await apiService.call(SKILLS.SAVE_AS_COPY, { body })).skill;
  await refreshSkills();
  return copy;
}

/** The person doesn't want somebody else's skill any more, here and on their other devices. */
export async function removeFromMine(skill: SkillRecord, { organizationId }: SkillPlace): Promise<void> {
  const skillKey = skillKeyOf(skill);
  await norvane()?.skill?.remove?.({ organizationId, skillKey });
  const body = { organization_id: organizationId, remove: true, forget_acquisition: true };
  await apiService.call(SKILLS.DISABLE(skillKey), { body });
  await refreshSkills();
}

export async function deleteSkill(skill: SkillRecord, { organizationId }: SkillPlace): Promise<void> {
  await norvane()?.skill?.remove?.({ organizationId, skillKey: skillKeyOf(skill) });
  await apiService.call(SKILLS.DELETE(skill.skill_id!), { method: "DELETE" });
  await refreshSkills();
}

export async function changeSkillCategory(
  skill: SkillRecord,
  category: string | null,
  { organizationId: organization_id }: SkillPlace,
): Promise<void> {
  await apiService.call(SKILLS.UPDATE_CATEGORY(skill.skill_id!), {
    method: "PATCH",
    body: { organization_id, category },
  });
  await refreshSkills();
}

/** What becomes of changes that were made here, when another version takes their place. */
export type ChangesResolution = "keep_local" | "accept_new" | "fork_as_copy";

/**
 * Has the person's agents work with this version from now on. "conflict" while nobody has said what becomes of changes.
 */
export async function takeVersion(
  skill: SkillRecord,
  versionSeq: number,
  { organizationId }: Pick<SkillPlace, "organizationId">,
  resolution?: Exclude<ChangesResolution, "keep_local">,
): Promise<"conflict" | "installed"> {
  const skillKey = skillKeyOf(skill);
  const { status } = await norvane()!.skill!.install!({
    organizationId,
    skillKey,
    versionSeq,
    ...(resolution && { resolution }),
  });
  if (status === "conflict") return status;
  const body = { organization_id: organizationId, version_seq: versionSeq };
  await apiService.call(SKILLS.ACTIVATE_VERSION(skill.skill_id!), { body });
  await refreshSkills();
  return status;
}
