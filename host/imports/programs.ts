import { lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join, relative, sep } from "node:path";
import { PROGRAM_IDS, type DetectedImportSource, type ProgramId } from "#protocol/host/import.ts";
import { atOnce } from "../core/atOnce.ts";
import { isFolder, realPath } from "../core/files.ts";

/** The places where each program keeps its conversations, a file each. */
const PLACES: Record<ProgramId, () => string[]> = {
  claude_code: () => [join(process.env["CLAUDE_CONFIG_DIR"] || join(homedir(), ".claude"), "projects")],
  codex() {
    const folder = process.env["CODEX_HOME"] || join(homedir(), ".codex");
    return [join(folder, "sessions"), join(folder, ARCHIVED)];
  },
};

const ARCHIVED = "archived_sessions";
const ENDING = ".jsonl";
/** So many files are looked at beside each other: some people have tens of thousands. */
const AT_ONCE = 64;

export interface ForeignFile {
  /** A real path, below which nothing is followed. */
  root: string;
  path: string;
  /** The file's id, the same as long as the program leaves it where it is. */
  id: string;
  updatedAt: string;
  subagent: boolean;
  archived: boolean;
}

export async function detectPrograms(): Promise<DetectedImportSource[]> {
  return Promise.all(
    PROGRAM_IDS.map(async (source) => {
      const files = await filesOf(source);
      const newest = files
        .map(({ updatedAt }) => updatedAt)
        .toSorted()
        .at(-1);
      const places = await Promise.all(PLACES[source]().map(isFolder));
      return {
        source,
        installed: places.some(Boolean),
        sessionCount: files.length,
        ...(newest && { newestActivityAt: newest }),
      };
    }),
  );
}

/** The files of a program's conversations. Links are left out, and so is what vanishes meanwhile. */
export async function filesOf(source: ProgramId): Promise<ForeignFile[]> {
  const files: ForeignFile[] = [];
  for (const place of PLACES[source]()) {
    const root = await realPath(place);
    const entries = await readdir(root, { recursive: true, withFileTypes: true }).catch(() => []);
    const conversations = entries.filter((entry) => entry.isFile() && entry.name.endsWith(ENDING));
    await atOnce(AT_ONCE, conversations, async ({ name, parentPath }) => {
      const path = join(parentPath, name);
      const known = await lstat(path).catch(() => null);
      if (!known?.isFile() || known.size === 0) return;
      files.push({
        root,
        path,
        id: relative(root, path).slice(0, -ENDING.length).replaceAll(sep, "/"),
        updatedAt: known.mtime.toISOString(),
        subagent: name.startsWith("agent-"),
        archived: place.endsWith(ARCHIVED),
      });
    });
  }
  return files;
}
