/*
 * Turns the skills of a space and an agent into slash options and puts them into the shared
 * command store. The component renders nothing: mounting it runs the query, and an effect rebuilds
 * the list when the skills, the user or the translation change. `commandsOf` does the naming
 * without React.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import {
  type SlashOption,
  type SlashSourceProps,
  useSlashCommandStore,
} from "#src/chat/runtime/slashCommands.ts";
import { getSkillOriginGroup } from "./catalog/origins.ts";
import { useSkillsQuery } from "./catalog/queries.ts";
import { getSkillDisplayName, skillKeyOf } from "./catalog/records.ts";
import { getSkillCommand } from "./catalog/search.ts";

/** Tells composers which skills a message can name. */
export default function SkillCommands({ agentId, spaceId }: SlashSourceProps) {
  const { t } = useTranslation("context");
  const userId = useAuthStore((state) => state.user?.id);
  const { skills } = useSkillsQuery(spaceId, agentId);
  useEffect(() => {
    // Until the query has data, the store keeps the options it had.
    if (!skills) return;
    const sourceOf = (skill: SkillRecord) =>
      t(`skills.sourceGroup5.${getSkillOriginGroup(skill, userId)}`, { count: 1 });
    useSlashCommandStore.setState({ skills: commandsOf(skills, sourceOf) });
  }, [skills, userId, t]);
  return null;
}

/** Two skills of one name get two tokens, by which agents tell them apart, too. */
export function commandsOf(
  skills: readonly SkillRecord[],
  sourceOf: (skill: SkillRecord) => string,
): SlashOption[] {
  const isUsed = (skill: SkillRecord) => Boolean(skill.enabled && skill.agent_enabled);
  const given = new Set<string>();
  // The sort is stable and puts usable skills first, so a switched-off one can't take a command
  // from one that works.
  return skills
    .toSorted((one, other) => Number(isUsed(other)) - Number(isUsed(one)))
    .flatMap((skill) => {
      const names = [getSkillCommand(skill), `/${skill.slug ?? ""}`, `/${skillKeyOf(skill)}`];
      // A missing slug leaves a bare slash of length 1, which is skipped; the skill's key is the
      // last resort.
      const token = names.find((name) => name.length > 1 && !given.has(name));
      // what can't be used gets no name of its own
      if (!token || (!isUsed(skill) && token !== names[0])) return [];
      given.add(token);
      const { description, tags: terms } = skill;
      const label = getSkillDisplayName(skill);
      return { token, label, description, terms, source: sourceOf(skill), isOff: !isUsed(skill) };
    });
}
