/*
 * Answers skill questions from the built-in skills alone: list and readContent look them up afresh
 * at each call, a workspace scan comes back empty, and the remaining operations reject with
 * NOT_AVAILABLE.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { SkillOperations } from "#protocol/host/skills.ts";
import { builtInSkills } from "#machine/builtInSkills.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { HostFailure } from "../core/failure.ts";

export function createSkillOperations(): Omit<SkillOperations, "onChanged"> {
  const notYet = async (): Promise<never> => {
    throw new HostFailure("NOT_AVAILABLE", "This isn't there yet.");
  };
  return {
    list: async () => ({ skills: builtInSkills().map(({ record }) => record) }),
    async readContent({ skillKey }) {
      const known = builtInSkills().find(({ record }) => record.skill_key === skillKey);
      // An unknown key gives null content, not an error. For a known skill the call still rejects
      // if its file can't be read.
      return { content: known ? await readFile(join(known.folder, SKILL_MD), "utf8") : null };
    },
    workspaceScan: async () => ({ truncated: false, skills: [] }),
    take: notYet,
    keep: notYet,
    leave: notYet,
    files: notYet,
    readFile: notYet,
    writeFile: notYet,
    removeFile: notYet,
    collect: notYet,
    install: notYet,
    remove: notYet,
  };
}
