import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";

const FOLDER = join(import.meta.dirname, "..", "skills");

export interface BuiltInSkill {
  folder: string;
  record: SkillRecord & { skill_key: string; slug: string; description: string };
}

let known: BuiltInSkill[] | undefined;

/** What agents find explained from the first day: each a folder in `skills/`. */
export const builtInSkills = (): readonly BuiltInSkill[] => (known ??= readdirSync(FOLDER).sort().map(read));

function read(slug: string): BuiltInSkill {
  const folder = join(FOLDER, slug);
  const description = describeSkill(readFileSync(join(folder, SKILL_MD), "utf8"), slug);
  const skill_key = `platform:${slug}`;
  return { folder, record: { skill_id: skill_key, skill_key, slug, source: "platform", ...description } };
}
