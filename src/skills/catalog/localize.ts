import type { SkillRecord } from "#protocol/api/skills.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";

/** Agents read the skills that come with Norvane in English; people find them in their own language. */
const TEXTS: Partial<Record<string, { name: TextKey; description: TextKey }>> = {
  "writing-skills": {
    name: "context:skills.builtIn.writing-skills.name",
    description: "context:skills.builtIn.writing-skills.description",
  },
};

export function localizeSkill(skill: SkillRecord, lng: string): SkillRecord {
  const texts = skill.source === "platform" ? TEXTS[skill.slug ?? ""] : undefined;
  if (!texts) return skill;
  return {
    ...skill,
    display_name: i18n.t(texts.name, { lng }),
    description: i18n.t(texts.description, { lng }),
  };
}
