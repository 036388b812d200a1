/*
 * Replaces the name and description of built-in skills with those of a given language, from the
 * expert catalog or the translations. Other skills come back as the same object, and skill_key and
 * slug are left as they are.
 */
import type { SkillRecord } from "#protocol/api/skills.ts";
import { isExpertSkill } from "#protocol/skills/experts.ts";
import i18n from "#src/services/i18n.ts";
import { expertCatalog } from "../experts/catalog.ts";

/** Agents read the skills that come with Norvane in English; people find them in their own language. */
export const NAMED_SKILLS = [
  "automations",
  "documents",
  "nimlets",
  "norvane-widget",
  "research",
  "slides",
  "tables",
  "writing-skills",
] as const;

export function localizeSkillForLanguage(skill: SkillRecord, lng: string): SkillRecord {
  const expert =
    isExpertSkill(skill.skill_key ?? "") &&
    expertCatalog(lng).find(({ skillKey }) => skillKey === skill.skill_key);
  if (expert) return { ...skill, display_name: expert.name, description: expert.summary };
  const slug = NAMED_SKILLS.find((known) => known === skill.slug);
  // The slug alone is not enough: a person's own skill may be called "slides", too, and must keep
  // its name.
  if (skill.source !== "platform" || !slug) return skill;
  return {
    ...skill,
    display_name: i18n.t(`context:skills.builtIn.${slug}.name`, { lng }),
    description: i18n.t(`context:skills.builtIn.${slug}.description`, { lng }),
  };
}
