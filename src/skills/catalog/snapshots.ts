import type { SkillRecord } from "#protocol/api/skills.ts";
import { plainSkillSlug, skillKeyToLocalSlug } from "#protocol/skills/names.ts";
import { fnv1aHex } from "#src/services/fnv1a.ts";
import { skillKeyOf } from "./records.ts";

/** The server keeps 64 letters. */
const LONGEST = 64 - "-shared-01234567".length;

type Named = Pick<SkillRecord, "slug" | "skill_key" | "skill_id">;

export const baseSlugOf = (skill: Named): string =>
  plainSkillSlug(skill.slug?.trim() || skillKeyToLocalSlug(skillKeyOf(skill)));

/** The name of the copy that colleagues get: always the same for one skill, and never the name of another one. */
export const snapshotSlugOf = (skill: Named): string =>
  `${baseSlugOf(skill).slice(0, LONGEST).replace(/-$/, "")}-shared-${fnv1aHex(skillKeyOf(skill))}`;
