import { keptDrafts } from "#src/services/keptDrafts.ts";

/** What somebody has written in a skill and not published. */
export interface SkillDraft {
  /** What was written, by the file's path. */
  written: Record<string, string>;
  /** What stood in these files when the person began to write. */
  bases: Record<string, string>;
  /** Another name for the skill. */
  name?: string;
}

const written = keptDrafts<Record<string, string>>("skill");
const bases = keptDrafts<Record<string, string>>("skill-base");
const names = keptDrafts<{ name: string }>("skill-name");

export const readDraft = (skillKey: string): SkillDraft => ({
  written: written.read(skillKey) ?? {},
  bases: bases.read(skillKey) ?? {},
  ...names.read(skillKey),
});

export function keepDraft(skillKey: string, draft: SkillDraft): void {
  const orNothing = (texts: Record<string, string>) => (Object.keys(texts).length > 0 ? texts : null);
  written.keep(skillKey, orNothing(draft.written));
  bases.keep(skillKey, orNothing(draft.bases));
  names.keep(skillKey, draft.name === undefined ? null : { name: draft.name });
}

export function hasDraft(skillKey: string): boolean {
  const { written, name } = readDraft(skillKey);
  return name !== undefined || Object.keys(written).length > 0;
}
