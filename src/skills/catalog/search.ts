import type { SkillRecord } from "#protocol/api/skills.ts";
import { getSkillDisplayName } from "./records.ts";
import { baseSlugOf } from "./snapshots.ts";

/** The name by which people call a skill in a conversation: "/weekly-report". */
export const getSkillCommand = (skill: SkillRecord): string => `/${baseSlugOf(skill)}`;

/** What is looked for where somebody types the name of a command. */
export const searchedWord = (typed: string): string => typed.trim().replace(/^\//, "");

/** The skills that fit what somebody types, the best first. The name of a command finds its skill at once. */
export function searchSkills<Skill extends SkillRecord>(skills: readonly Skill[], query: string): Skill[] {
  const typed = query.trim().toLowerCase();
  const word = searchedWord(typed);
  if (!word) return [...skills];
  return skills
    .map((skill) => ({ skill, command: getSkillCommand(skill), score: scoreOf(skill, typed, word) }))
    .filter(({ score }) => score !== null)
    .sort((one, other) => one.score! - other.score! || one.command.localeCompare(other.command))
    .map(({ skill }) => skill);
}

/** From how many letters on words are also found within a name: fewer stand in half of all names. */
const SHORTEST_WITHIN = 3;

function scoreOf(skill: SkillRecord, typed: string, word: string): number | null {
  const command = getSkillCommand(skill).toLowerCase();
  const label = getSkillDisplayName(skill).toLowerCase();
  const pairs = [
    [command, typed],
    [command.slice(1), word],
    [label, typed],
    [label, word],
  ] as const;
  if (pairs.some(([text, sought]) => text === sought)) return 0;
  if (pairs.some(([text, sought]) => text.startsWith(sought))) return 1;
  if (word.length >= SHORTEST_WITHIN && pairs.some(([text, sought]) => text.includes(sought))) return 3;
  return (skill.description ?? "").toLowerCase().includes(typed) ? 4 : null;
}
