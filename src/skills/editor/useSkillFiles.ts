import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import type { SkillRecord } from "#protocol/api/skills.ts";
import type { SkillFileContent } from "#protocol/host/skills.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { applySkillDisplayName } from "#protocol/skills/frontmatter.ts";
import { norvane } from "#src/bridge/host.ts";
import { compareNames } from "#src/services/names.ts";
import { skillQueryKeys } from "../catalog/keys.ts";
import { skillKeyOf } from "../catalog/records.ts";
import { keepDraft, readDraft, type SkillDraft } from "./drafts.ts";

const NOTHING: SkillDraft = { written: {}, bases: {} };

/** The files of a skill, with what the person has written in them since they were saved. */
export function useSkillFiles(organizationId: string, skill: SkillRecord) {
  const skillKey = skillKeyOf(skill);
  const place = { organizationId, skillKey };
  const files = useQuery({
    queryKey: skillQueryKeys.files(organizationId, skillKey),
    queryFn: () => norvane()!.skill!.files!(place),
    staleTime: 0,
  });
  const [path, setPath] = useState(SKILL_MD);
  const [draft, setDraft] = useState<SkillDraft>(() => readDraft(skillKey));
  const { written, bases } = draft;
  const saved = useQuery({
    queryKey: [...skillQueryKeys.files(organizationId, skillKey), path],
    queryFn: (): Promise<SkillFileContent> => norvane()!.skill!.readFile!({ ...place, path }),
    enabled: files.data?.files.some((file) => file.path === path) === true,
    staleTime: 0,
  });

  const keep = (next: Record<string, string>, nextBases = bases) => {
    const left = Object.fromEntries(Object.entries(nextBases).filter(([each]) => each in next));
    change({ ...draft, written: next, bases: left });
  };
  const change = (next: SkillDraft) => {
    setDraft(next);
    keepDraft(skillKey, next);
  };
  /** Whether somebody else has written to a file since, as an agent does, or another version has taken its place. */
  const isOvertaken = (each: string, file: SkillFileContent | undefined) =>
    file?.kind === "text" && each in bases && file.content !== bases[each] && file.content !== written[each];
  const listed = files.data?.files.map((file) => file.path) ?? [];
  return {
    files,
    paths: [...new Set([...listed, ...Object.keys(written)])].sort(byPlace),
    path,
    open: setPath,
    saved,
    /** The text of the open file; nothing for one that is no text, or not there yet. */
    text: written[path] ?? (saved.data?.kind === "text" ? saved.data.content : undefined),
    written,
    /** Another name that was typed for the skill, and not published. */
    newName: draft.name,
    rename(name: string | undefined) {
      const { name: _, ...others } = draft;
      change(name === undefined ? others : { ...others, name });
    },
    write(text: string) {
      const { [path]: _, ...others } = written;
      const there = saved.data?.kind === "text" ? saved.data.content : undefined;
      if (there === text) return keep(others);
      const isNew = there !== undefined && !(path in written);
      keep({ ...others, [path]: text }, isNew ? { ...bases, [path]: there } : bases);
    },
    /** What stands in the open file now, where the person began from other words. */
    theirs: saved.data?.kind === "text" && isOvertaken(path, saved.data) ? saved.data.content : undefined,
    settle(whose: "mine" | "theirs") {
      const { [path]: _, ...others } = written;
      if (whose === "theirs") keep(others);
      else if (saved.data?.kind === "text") keep(written, { ...bases, [path]: saved.data.content });
    },
    /** Shows the first file that was overtaken; false where there is none. */
    async showOvertaken(): Promise<boolean> {
      for (const each of Object.keys(bases)) {
        // one that is gone comes back with what was written
        const file = await norvane()!.skill!.readFile!({ ...place, path: each }).catch(() => undefined);
        if (!isOvertaken(each, file)) continue;
        if (each === path) await saved.refetch();
        setPath(each);
        return true;
      }
      return false;
    },
    add(newPath: string) {
      if (!listed.includes(newPath)) keep({ ...written, [newPath]: written[newPath] ?? "" });
      setPath(newPath);
    },
    async remove(gone: string) {
      if (listed.includes(gone)) await norvane()!.skill!.removeFile!({ ...place, path: gone });
      const { [gone]: _, ...others } = written;
      keep(others);
      if (path === gone) setPath(SKILL_MD);
      await files.refetch();
    },
    /** Puts what was written into the files. It stays written until that has worked. */
    async save() {
      const changed = { ...written };
      const newName = draft.name?.trim();
      if (newName) changed[SKILL_MD] = applySkillDisplayName(await skillMd(), newName);
      for (const [each, content] of Object.entries(changed))
        await norvane()!.skill!.writeFile!({ ...place, path: each, content });
      await Promise.all([files.refetch(), saved.refetch()]);
      change(NOTHING);
    },
    discard: () => change(NOTHING),
  };

  async function skillMd(): Promise<string> {
    if (written[SKILL_MD] !== undefined) return written[SKILL_MD];
    const file = await norvane()!.skill!.readFile!({ ...place, path: SKILL_MD });
    return file.kind === "text" ? file.content : "";
  }
}

/** The skill's own text first, then files before folders. */
function byPlace(one: string, other: string): number {
  const rank = (path: string) => (path === SKILL_MD ? 0 : path.includes("/") ? 2 : 1);
  return rank(one) - rank(other) || compareNames(one, other);
}
