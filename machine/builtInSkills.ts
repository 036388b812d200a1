import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { EXPERT_GROUPS } from "#protocol/skills/experts.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";

const FOLDER = join(import.meta.dirname, "..", "skills");

export interface BuiltInSkill {
  folder: string;
  record: SkillRecord & { skill_key: string; slug: string; description: string };
}

let known: BuiltInSkill[] | undefined;

/** What agents find explained from the first day: each a folder in `skills/`, those of experts in one of their own. */
export const builtInSkills = (): readonly BuiltInSkill[] =>
  (known ??= ["", ...EXPERT_GROUPS].flatMap((group) =>
    readdirSync(join(FOLDER, group))
      .filter((slug) => !EXPERT_GROUPS.some((other) => other === slug))
      .sort()
      .map((slug) => read(group, slug)),
  ));

function read(group: string, slug: string): BuiltInSkill {
  const folder = join(FOLDER, group, slug);
  const description = describeSkill(readFileSync(join(folder, SKILL_MD), "utf8"), slug);
  const skill_key = `platform:${group && `${group}/`}${slug}`;
  return { folder, record: { skill_id: skill_key, skill_key, slug, source: "platform", ...description } };
}
