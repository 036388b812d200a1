/*
 * Publishes a skill as a copy that the whole organization sees, with requests that the caller
 * passes in. The files are collected first, then the person's own copy is found by its slug or
 * created as a draft, and then a version with organization visibility is published to it. When a
 * request fails, the error's status decides what follows: a lost answer leads to a fresh look at
 * the server's skills, while a refused publish removes a draft that colleagues never had. If that
 * removal fails too, the person gets a sentence that asks them to delete the draft by hand.
 */
import type {
  CreateSkillRequest,
  PublishSkillRequest,
  SkillFile,
  SkillRecord,
} from "#protocol/api/skills.ts";
import type { SkillFileSet } from "#protocol/host/skills.ts";
import { hasSkillMd, SKILL_MD } from "#protocol/skills/files.ts";
import { applySkillDisplayName } from "#protocol/skills/frontmatter.ts";
import { formatSkillVersion, suggestNextSkillVersion } from "#protocol/skills/skillSemver.ts";
import { messageOf } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { getSkillDisplayName, isOwnSkill, normalizeSkillSource, skillKeyOf } from "../catalog/records.ts";
import { snapshotSlugOf } from "../catalog/snapshots.ts";

/**
 * organizationSkills is the list as the caller last knew it and decides whether a copy exists
 * already. reloadSkills is called after a lost answer, when that list can't be relied on.
 */
export interface ShareRequest {
  skill: SkillRecord;
  organizationId: string;
  currentUserId: string;
  organizationSkills: readonly SkillRecord[];
  /** Asks the server anew. */
  reloadSkills(): Promise<readonly SkillRecord[]>;
  collectFiles(): Promise<SkillFileSet>;
  createSkill(skill: CreateSkillRequest): Promise<SkillRecord>;
  publishSkill(skillId: string, version: PublishSkillRequest): Promise<SkillRecord>;
  deleteSkill(skillId: string): Promise<void>;
}

export interface SharedSkill {
  skill: SkillRecord;
  skippedFileCount: number;
}

const log = createLogger("ShareSkill");

/**
 * Colleagues get the skill as it stands now, as a copy of its own that stays as it is while its author goes on. Shared
 * once more, the copy gets a new version. Nothing half made stays behind, and an answer that was lost is looked up.
 */
export async function shareSkillToOrganization(request: ShareRequest): Promise<SharedSkill> {
  // Collecting and checking the files comes before the first request that changes something, so a
  // folder without a SKILL.md leaves the server as it was.
  const { skill, organizationId, currentUserId, publishSkill } = request;
  const source = normalizeSkillSource(skill);
  if (source !== "user" && source !== "device")
    throw new Error(`unsupported skill source for share: ${source}`);
  const { files, skipped } = await request.collectFiles();
  if (!hasSkillMd(files)) throw new Error("collected files missing SKILL.md");

  const slug = snapshotSlugOf(skill);
  // The slug alone isn't enough: a colleague's skill could have the same one, and publishing to it
  // would change their skill.
  const ownIn = (skills: readonly SkillRecord[]) =>
    skills.find((one) => one.slug === slug && isOwnSkill(one, currentUserId));
  // `known` stays undefined when the copy is created below. The clean-up needs that difference, so
  // don't fold it into `snapshot`.
  const known = ownIn(request.organizationSkills);
  const snapshot = known ?? (await create(request, slug, ownIn));
  const isShared = (one: SkillRecord | undefined) => one?.visibility === "organization";
  const version = versionOf(snapshot, organizationId, files.map(named(getSkillDisplayName(skill))));
  try {
    const shared = await publishSkill(snapshot.skill_id!, version);
    return { skill: shared, skippedFileCount: skipped.length };
  } catch (error) {
    // A refusal needs no look at the server, because nothing was published.
    const now = isLost(error) ? ownIn(await request.reloadSkills()) : undefined;
    // Visibility alone proves nothing for a copy that was shared before. If it stood at 0.0.1 and
    // the answer to 0.0.2 was lost, it is visible either way, and the label 0.0.2 shows that the
    // publish arrived.
    if (isShared(now) && now!.latest_version_label === version.version_label) {
      log.warn("共享恢复：publish 响应丢失，服务端快照已可见", {
        skillId: now!.skill_id,
        snapshotSlug: slug,
      });
      return { skill: now!, skippedFileCount: skipped.length };
    }
    // what colleagues have already stays with them
    if (!isLost(error) && !isShared(known)) await remove(request, snapshot, error);
    // A lost publish that the reload doesn't confirm ends here with the draft left in place, since
    // the request may still have arrived. Sharing again finds that draft by its slug and publishes
    // to it.
    throw error;
  }
}

async function create(
  { skill, organizationId, createSkill, reloadSkills }: ShareRequest,
  slug: string,
  ownIn: (skills: readonly SkillRecord[]) => SkillRecord | undefined,
): Promise<SkillRecord> {
  try {
    return await createSkill({
      organization_id: organizationId,
      name: getSkillDisplayName(skill),
      slug,
      slug_conflict_policy: "reject",
      description: skill.description?.trim() ?? "",
    });
  } catch (error) {
    // The draft may exist although its answer was lost. A second create would meet the "reject"
    // policy for a slug in use, so it is looked up instead.
    const draft = isLost(error) ? ownIn(await reloadSkills()) : undefined;
    if (!draft) throw error;
    log.warn("共享恢复：create 结果不确定，已找到服务端私有草稿", {
      skillId: draft.skill_id,
      snapshotSlug: slug,
    });
    return draft;
  }
}

/** The copy has another slug, by which it would be called else. */
const named =
  (name: string) =>
  (file: SkillFile): SkillFile =>
    file.path === SKILL_MD && !file.encoding
      ? { ...file, content: applySkillDisplayName(file.content, name) }
      : file;

/**
 * The next label follows from the copy's latest one: a copy without a label gets 0.0.1, one at
 * 0.0.1 gets 0.0.2. The label is fixed before publishing, so that a lost answer can be checked
 * against it.
 */
const versionOf = (snapshot: SkillRecord, organization_id: string, files: SkillFile[]) => ({
  organization_id,
  version_label: formatSkillVersion(suggestNextSkillVersion([snapshot.latest_version_label ?? ""])),
  visibility: "organization" as const,
  change_note: "",
  is_copy: true,
  files,
});

/**
 * Returns when the draft is gone, and the caller then throws the publish error. If deleting fails,
 * the SentenceError thrown here takes that error's place and carries both reasons in its text.
 */
async function remove({ deleteSkill, skill }: ShareRequest, draft: SkillRecord, cause: unknown) {
  try {
    await deleteSkill(draft.skill_id!);
  } catch (error) {
    log.error("a half shared skill stays behind:", skillKeyOf(draft), cause, error);
    throw new SentenceError(
      i18n.t(
        "context:skills.halfShared",
        "{{reason}}；且清理半成品失败（{{cleanup}}）。请手动删除「{{name}}」。",
        { reason: messageOf(cause), cleanup: messageOf(error), name: getSkillDisplayName(skill) },
      ),
      { cause: error },
    );
  }
}

/** The request may have arrived all the same. */
const isLost = (error: unknown) => {
  // Anything can be thrown, so null and undefined become an empty object and count as not lost.
  const { status } = (error ?? {}) as { status?: unknown };
  // 502 and 504 come from a gateway that got no proper answer from the server behind it, so the
  // work may be done. A 403 is an answer, and counts as refused.
  return status === 0 || status === 502 || status === 504;
};
