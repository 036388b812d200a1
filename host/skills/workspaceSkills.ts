/*
 * Finds the skills that lie in a working folder and reads each one whole. `scanWorkspace` has
 * ripgrep list every SKILL.md it finds, turns the paths into ways below the folder and gives each
 * to `readWorkspaceSkill`, which answers with a record or null. The record's key joins workspace
 * and way, and `wayOfWorkspaceSkill` gets the way back out of it.
 */
import { basename, join } from "node:path";
import { text } from "node:stream/consumers";
import type { WorkspaceSkill, WorkspaceSkills } from "#protocol/host/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { slugifySkillName } from "#protocol/skills/names.ts";
import type { Place } from "../files/grants.ts";
import { runRipgrep } from "../files/ripgrep.ts";
import { collect, findFiles, hashOf } from "./collect.ts";

const MOST = 200;
const SCAN_MS = 10_000;

/** "." for one that fills the whole working folder. */
const workspaceSkillKey = (workspaceId: string, way: string) => `workspace:${workspaceId}/${way || "."}`;

/** The skill's folder below the working folder; null for a skill of another workspace, or from elsewhere. */
export function wayOfWorkspaceSkill(key: string, workspaceId: string): string | null {
  const start = `workspace:${workspaceId}/`;
  const way = key.slice(start.length);
  // A ".." step is refused, so that no key leads above the working folder: "workspace:w1/a/../.."
  // gives null, while "workspace:w1/." gives "".
  if (!key.startsWith(start) || way.split("/").includes("..")) return null;
  return way === "." ? "" : way;
}

/** Where a skill begins, whoever wrote it there. */
export async function scanWorkspace(
  place: Place,
  workspaceId: string,
  signal: AbortSignal,
): Promise<WorkspaceSkills> {
  let output = Promise.resolve("");
  const { isCut } = await runRipgrep(place, {
    args: ["--files", "--hidden", "--null", "-g", SKILL_MD, "-g", "!node_modules", "-g", "!.git"],
    signal,
    limitMs: SCAN_MS,
    // Gathers the text while ripgrep runs; it is awaited only afterwards.
    read: (found) => void (output = text(found)),
  });
  // "./tools/pdf/SKILL.md" becomes "tools/pdf", and a SKILL.md at the top becomes "". Sorting
  // comes before the cut at `MOST`, so the same folders give the same selection.
  const ways = (await output)
    .split("\0")
    .filter(Boolean)
    .map((path) =>
      path
        .replace(/^\.\//, "")
        .replaceAll("\\", "/")
        .slice(0, -SKILL_MD.length - 1),
    )
    .sort();
  const skills: WorkspaceSkill[] = [];
  for (const way of ways.slice(0, MOST)) {
    const skill = await readWorkspaceSkill(place, workspaceId, way);
    if (skill) skills.push(skill);
  }
  // Skills that turned out null don't count as truncated; only a cut search or more than 200 ways
  // do.
  return { truncated: isCut || ways.length > MOST, skills };
}

/** Null where there is none, or one that is too large to be known as a whole. */
export async function readWorkspaceSkill(
  place: Place,
  workspaceId: string,
  way: string,
): Promise<(WorkspaceSkill & { content: string }) | null> {
  const folder = join(place.path, way);
  const { files, skipped } = await collect(await findFiles(place.root, folder));
  const file = files.find(({ path }) => path === SKILL_MD);
  // With a file skipped, `content_hash` would cover only a part, and changes in the rest would go
  // unseen.
  if (!file?.isText || skipped.length > 0) return null;
  const content = Buffer.from(file.bytes).toString();
  const { name, display_name, description, emoji } = describeSkill(content, basename(folder));
  return {
    key: workspaceSkillKey(workspaceId, way),
    slug: slugifySkillName(name),
    name,
    display_name,
    description,
    ...(emoji && { emoji }),
    doc_path: way ? `${way}/${SKILL_MD}` : SKILL_MD,
    rel_path: way,
    content_hash: hashOf(files),
    realpath: folder,
    content,
  };
}
