import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { hasSkillMd } from "#protocol/skills/files.ts";
import { maxSkillVersion, validateNewSkillVersion } from "#protocol/skills/skillSemver.ts";
import { norvane } from "#src/bridge/host.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { skillKeyOf } from "../catalog/records.ts";

/** The published versions that count: of what only its author sees, nobody minds the number. */
export async function readPublishedLabels(skillId: string): Promise<string[]> {
  const { versions } = await apiService.call(SKILLS.VERSIONS(skillId));
  return versions
    .filter(({ review_status }) => review_status !== "draft")
    .map(({ version_label }) => version_label);
}

/** The version is already there, or was overtaken. */
export class VersionTaken extends Error {
  readonly latest: string;

  constructor(latest: string) {
    super("the version is no longer the next one");
    this.latest = latest;
  }
}

interface Publication {
  organizationId: string;
  skill: SkillRecord;
  version: string;
  /** Puts what was written into the skill's files, which stays so whatever happens then. */
  save: () => Promise<void>;
}

/** Makes the skill's files its newest version; answers how many of them had to stay behind. */
export async function publishSkill({ organizationId, skill, version, save }: Publication): Promise<number> {
  const skillId = skill.skill_id!;
  const labels = await readPublishedLabels(skillId);
  if (validateNewSkillVersion(version, labels)) throw new VersionTaken(maxSkillVersion(labels) ?? "");
  await save();
  const { files, skipped } = await norvane()!.skill!.collect!({
    organizationId,
    skillKey: skillKeyOf(skill),
  });
  if (!hasSkillMd(files)) throw new Error("collected files missing SKILL.md");
  try {
    await apiService.call(SKILLS.PUBLISH(skillId), {
      body: {
        organization_id: organizationId,
        version_label: version,
        visibility: skill.visibility ?? "private",
        change_note: "",
        files,
      },
    });
  } catch (error) {
    const latest = latestIn(error);
    throw latest === undefined ? error : new VersionTaken(latest);
  }
  return skipped.length;
}

function latestIn(error: unknown): string | undefined {
  const { data } = ((error instanceof ApiError && error.data) || {}) as {
    data?: { latest_version?: unknown };
  };
  return typeof data?.latest_version === "string" ? data.latest_version : undefined;
}
