import type { SkillRecord } from "#protocol/api/skills.ts";
import i18n from "#src/services/i18n.ts";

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
  const slug = NAMED_SKILLS.find((known) => known === skill.slug);
  if (skill.source !== "platform" || !slug) return skill;
  return {
    ...skill,
    display_name: i18n.t(`context:skills.builtIn.${slug}.name`, { lng }),
    description: i18n.t(`context:skills.builtIn.${slug}.description`, { lng }),
  };
}
