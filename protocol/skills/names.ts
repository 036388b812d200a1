const MAX_LENGTH = 64;

/** Whether a name can stand in a SKILL.md and name the skill's folder: "weekly-report". */
export const isSkillName = (name: string): boolean =>
  name.length <= MAX_LENGTH && /^[a-z0-9]+(-[a-z0-9]+)*$/.test(name);

/** A skill's name made of any text; "skill" where nothing of it can stand in one. */
export function slugifySkillName(text: string): string {
  const words = text
    .slice(0, 1_000)
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean);
  return words.join("-").slice(0, MAX_LENGTH).replace(/-$/, "") || "skill";
}

/** A skill's name as people call it, also the copy that colleagues got: its own name says of which skill it is one. */
export const plainSkillSlug = (slug: string): string => slug.replace(/-shared-[0-9a-f]{8}$/, "");

/** "weekly-report" as people read it: "Weekly Report". */
export const humanizeSkillName = (name: string): string =>
  name
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => word[0]!.toUpperCase() + word.slice(1))
    .join(" ");

/** How the skill's folder on this computer is called. */
export function skillKeyToLocalSlug(skillKey: string): string {
  const key = skillKey.trim();
  const colon = key.indexOf(":");
  if (colon < 0) return slugifySkillName(key);
  const [source, rest] = [key.slice(0, colon), key.slice(colon + 1)];
  const segments = rest.split("/").filter(Boolean);
  const candidate = source === "platform" ? segments.join("-") : (segments.at(-1) ?? rest);
  return isSkillName(candidate) ? candidate : slugifySkillName(candidate);
}
