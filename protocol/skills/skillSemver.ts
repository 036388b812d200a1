/** The numbers of a skill's versions, and the categories by which lists group skills. */
export interface SkillVersionParts {
  /**
   * Digits as text. Sums and comparisons go through BigInt, so that even a number too long for a
   * double keeps all its digits.
   */
  major: string;
  minor: string;
  patch: string;
}

export const DEFAULT_SKILL_VERSION = "0.0.1";

/**
 * Zero alone, or digits that don't begin with zero: "1.02.0" is no version.
 */
const NUMBER = "(0|[1-9]\\d*)";
const LOOSE = new RegExp(`^${NUMBER}(?:\\.${NUMBER}(?:\\.${NUMBER})?)?$`);
const STRICT = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}$`);

/** Reads a version as people write it, also "v2" and "1.4". */
export function parseSkillVersion(text: string): SkillVersionParts | null {
  // Trimming comes first, as the pattern for "v" looks only at the start: " vv2.3 " becomes "2.3".
  const found = LOOSE.exec(text.trim().replace(/^v+/i, ""));
  if (!found) return null;
  // Groups that took no part in the match are undefined, so the defaults make 1, 4 and 0 of "1.4".
  const [, major = "0", minor = "0", patch = "0"] = found;
  return { major, minor, patch };
}

export const formatSkillVersion = ({ major, minor, patch }: SkillVersionParts): string =>
  `${major}.${minor}.${patch}`;

/** A version as lists show it; empty for what is none. */
export function formatSkillVersionLabel(text: string): string {
  const parts = parseSkillVersion(text);
  return parts ? `v${formatSkillVersion(parts)}` : "";
}

/** What a field for one of the three numbers keeps of what was typed. */
export const sanitizeVersionNumberInput = (text: string): string =>
  text.replace(/\D/g, "").replace(/^0+(?=\d)/, "");

/**
 * The same version as DEFAULT_SKILL_VERSION, written out a second time: the two have to change
 * together.
 */
export const defaultSkillVersionParts = (): SkillVersionParts => ({ major: "0", minor: "0", patch: "1" });

const isStrictSkillVersion = (text: string): boolean => STRICT.test(text.trim());

/**
 * Null unless both have all three numbers, so shortened labels must go through parseSkillVersion
 * and formatSkillVersion first.
 */
function compareSkillVersions(one: string, other: string): -1 | 0 | 1 | null {
  const [first, second] = [STRICT.exec(one.trim()), STRICT.exec(other.trim())];
  if (!first || !second) return null;
  for (const place of [1, 2, 3]) {
    // The first place that differs decides: between 1.9.0 and 1.10.0 it is the second, where 9 is
    // less than 10.
    const [left, right] = [BigInt(first[place]!), BigInt(second[place]!)];
    if (left !== right) return left < right ? -1 : 1;
  }
  return 0;
}

/**
 * Gives the version written in full and without "v", so "v1.4" comes back as "1.4.0". Labels that
 * can't be read are skipped; null means that none could be.
 */
export function maxSkillVersion(labels: readonly string[]): string | null {
  return labels.reduce<string | null>((greatest, label) => {
    const parts = parseSkillVersion(label);
    if (!parts) return greatest;
    const version = formatSkillVersion(parts);
    return greatest === null || compareSkillVersions(version, greatest) === 1 ? version : greatest;
  }, null);
}

export function suggestNextSkillVersion(labels: readonly string[]): SkillVersionParts {
  const greatest = parseSkillVersion(maxSkillVersion(labels) ?? "");
  if (!greatest) return defaultSkillVersionParts();
  // Only the patch goes up: 1.9.0 and 1.10.0 lead to 1.10.1.
  return { ...greatest, patch: String(BigInt(greatest.patch) + 1n) };
}

/** What keeps a label from being the next version; null when nothing does. */
export function validateNewSkillVersion(
  text: string,
  existing: readonly string[],
): "invalid" | "duplicate" | "notGreater" | null {
  const label = text.trim();
  // Stricter than the reading of existing labels: a new one needs all three numbers and takes no
  // "v".
  if (!isStrictSkillVersion(label)) return "invalid";
  // Has to come before the comparison with the greatest, which would report an older duplicate as
  // "notGreater". With "v1.2" and "3.0.0" there, "1.2.0" is a duplicate, as "v1.2" is written out
  // as "v1.2.0" first.
  if (existing.some((known) => formatSkillVersionLabel(known) === `v${label}`)) return "duplicate";
  const greatest = maxSkillVersion(existing);
  // Where no existing label can be read, there is nothing to exceed, and even 0.0.0 passes.
  return greatest !== null && compareSkillVersions(label, greatest) !== 1 ? "notGreater" : null;
}

export const SKILL_MARKET_CATEGORIES = [
  "productivity",
  "writing",
  "research",
  "analysis",
  "project_management",
  "sales_crm",
  "customer_support",
  "education",
  "finance",
  "hr",
  "legal",
  "marketing",
  "design",
  "developer",
  "ai_media",
  "lifestyle",
  "other",
] as const;

export const SKILL_CAPABILITY_CATEGORIES = [
  "data",
  "doc",
  "web",
  "media",
  "device",
  "collaboration",
  "workflow",
  "knowledge",
  "communication",
  "automation",
] as const;

export type SkillCategory =
  | (typeof SKILL_MARKET_CATEGORIES)[number]
  | (typeof SKILL_CAPABILITY_CATEGORIES)[number];

/**
 * Each id has the last part of its label's key and its categories, parted by single spaces. The
 * order of the entries is the order of the groups. The cast in SKILL_CATEGORY_GROUPS keeps the
 * compiler from noticing a misspelled category here.
 */
const GROUPS = {
  data: ["data", "data"],
  doc_knowledge: ["docKnowledge", "doc knowledge writing"],
  dev_runtime: ["devRuntime", "developer web device automation"],
  collab_workflow: ["collabWorkflow", "collaboration communication workflow project_management"],
  media_design: ["mediaDesign", "media design ai_media"],
  productivity_research: ["productivityResearch", "productivity research analysis education"],
  business_misc: ["businessMisc", "sales_crm customer_support marketing finance hr legal lifestyle other"],
} as const;

export type SkillCategoryGroupId = keyof typeof GROUPS;

/** The groups of categories in the order in which lists show them; each category is in one. */
export const SKILL_CATEGORY_GROUPS = Object.entries(GROUPS).map(([id, [name, categories]]) => ({
  id: id as SkillCategoryGroupId,
  labelKey: `skills.panel.categoryGroup.${name}`,
  categories: categories.split(" ") as SkillCategory[],
}));

const UNCLASSIFIED = "skillMarket.category.unclassified";

/**
 * Blanks around the text and capitals don't matter: " Data " is "data". Null stands for a missing
 * category as well as for an unknown one.
 */
export function normalizeSkillCategory(text: string | null | undefined): SkillCategory | null {
  const id = text?.trim().toLowerCase();
  return [...SKILL_MARKET_CATEGORIES, ...SKILL_CAPABILITY_CATEGORIES].find((known) => known === id) ?? null;
}

export function getSkillCategoryGroup(text: string | null | undefined): SkillCategoryGroupId | null {
  const category = normalizeSkillCategory(text);
  return (
    SKILL_CATEGORY_GROUPS.find(({ categories }) => categories.some((each) => each === category))?.id ?? null
  );
}

/** Groups without skills are left out; what has no known category comes last. */
export function groupSkillsByCategory<Skill extends { category?: string | null }>(skills: readonly Skill[]) {
  // Skills keep their order within a group. Those without a known category gather under the key
  // null, which the entry with the id null picks up below.
  const byGroup = Map.groupBy(skills, ({ category }) => getSkillCategoryGroup(category));
  const groups = [...SKILL_CATEGORY_GROUPS, { id: null, labelKey: UNCLASSIFIED }];
  return groups.flatMap(({ id, labelKey }) => {
    const found = byGroup.get(id);
    return found ? [{ groupId: id, labelKey, skills: found }] : [];
  });
}
