import type { SkillRecord } from "../api/skills.ts";
import { withoutHiddenLetters } from "../hiddenLetters.ts";
import { listInFrontmatter, parseSkillFrontmatter } from "./frontmatter.ts";
import { normalizeSkillCategory } from "./skillSemver.ts";

const MAX_NAME = 100;
const MAX_DESCRIPTION = 2_000;
const MAX_TASK = 500;
const MAX_TASKS = 8;

export type SkillDescription = Required<Pick<SkillRecord, "name" | "display_name" | "description">> &
  Pick<
    SkillRecord,
    | "emoji"
    | "category"
    | "homepage"
    | "tags"
    | "primary_env"
    | "requires"
    | "install"
    | "os_filter"
    | "quick_use"
  >;

/** What the SKILL.md of a skill says of it; it needs no line of all that. */
export function describeSkill(text: string, slug: string): SkillDescription {
  const { name, displayName, description, rawFrontmatter } = parseSkillFrontmatter(text);
  const { emoji, category, homepage, primaryEnv } = rawFrontmatter;
  const list = (key: string) => listInFrontmatter(text, key).slice(0, 50);
  const [env, bins, install, os, tags] = ["env", "bins", "install", "os", "tags"].map(list) as Lists;
  const tasks = list("tasks").slice(0, MAX_TASKS).map(taskOf);
  const needed = [...new Set([...(primaryEnv ? [primaryEnv] : []), ...env])].filter(isVariable);
  return {
    name: plain(name || slug, MAX_NAME),
    display_name: plain(displayName || slug, MAX_NAME),
    description: plain(description, MAX_DESCRIPTION),
    ...(emoji && { emoji: plain(emoji, 16) }),
    ...(normalizeSkillCategory(category) && { category: normalizeSkillCategory(category) }),
    ...(homepage && /^https?:\/\//.test(homepage) && { homepage: homepage.slice(0, 2_000) }),
    ...(tags.length > 0 && { tags: tags.map((tag) => plain(tag, 50)) }),
    ...(primaryEnv && isVariable(primaryEnv) && { primary_env: primaryEnv }),
    ...((needed.length > 0 || bins.length > 0) && { requires: { env: needed, bins } }),
    ...(install.length > 0 && { install }),
    ...(os.length > 0 && { os_filter: os }),
    ...(tasks.length > 0 && { quick_use: tasks }),
  };
}

/** "Write the report for {{customer}}": what people begin with one press, and the gaps that they fill first. */
function taskOf(words: string) {
  const gaps = new Map<string, string>();
  const promptTemplate = plain(words, MAX_TASK).replace(/\{\{\s*(.+?)\s*\}\}/g, (_, label: string) => {
    const key = gaps.get(label) ?? `gap${gaps.size + 1}`;
    gaps.set(label, key);
    return `{{${key}}}`;
  });
  return {
    label: promptTemplate.replace(/\{\{\w+\}\}/g, "…"),
    promptTemplate,
    variables: Array.from(gaps, ([label, key]) => ({ key, label })),
    canSubmitKeys: [...gaps.values()],
  };
}

type Lists = [string[], string[], string[], string[], string[]];

/** A skill asks for a key by such a name; those by which programs and the system are led belong to nobody. */
export const isVariable = (name: string) =>
  /^[A-Z][A-Z0-9_]{1,63}$/.test(name) &&
  !/^(PATH|HOME|SHELL|IFS|ENV|BASH.*|LD_.*|DYLD_.*|NODE_.*|NPM_.*|PYTHON.*|PERL.*|RUBY.*|GIT_.*|SSL_.*|.*_PROXY|ATTACHMENTS)$/.test(
    name,
  );

/** Makes a text one line without characters that nobody sees. */
const plain = (text: string, length: number) =>
  Array.from(
    withoutHiddenLetters(text)
      .replace(/\s+/g, " ")
      .replace(/[\p{Cc}\p{Cf}\p{Co}]/gu, ""),
  )
    .slice(0, length)
    .join("")
    .trim();
