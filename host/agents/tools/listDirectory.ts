/*
 * Lists a folder level by level, down to the asked depth, and returns one flat list sorted by
 * path. Each round reads the folders that the round before has gathered, and stops early once
 * enough entries have been counted. What was counted but doesn't fit into the answer is reported
 * as a number, so the agent knows that the list is cut.
 */
import { lstat, readdir } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { z } from "zod";
import { within } from "../../files/inside.ts";
import type { Tool } from "../contracts.ts";
import { MAX_DEPTH, MAX_ENTRIES } from "./constants.ts";

const input = z.object({
  path: z.string().min(1).optional().describe("The working folder when absent"),
  depth: z.number().int().min(1).max(MAX_DEPTH).optional().describe("Levels of folders; 1 when absent"),
});

interface Listed {
  path: string;
  type: "file" | "folder" | "link" | "other";
  size?: number;
}

export const listDirectoryTool: Tool<z.infer<typeof input>> = {
  name: "list_directory",
  description: "Lists what lies in a folder, with the sizes of files.",
  input,
  access: ({ path = "." }) => [{ kind: "read", path }],

  async run({ path: named = ".", depth = 1 }, { find }) {
    const { root, path: folder } = await find(named, "read");
    const entries: Listed[] = [];
    let total = 0;
    let waiting = [folder];
    // The limit is looked at between levels only: a level that has begun is read to its end, so
    // total can go beyond MAX_ENTRIES.
    for (let level = 0; level < depth && total < MAX_ENTRIES; level++) {
      const inside: string[] = [];
      for (const each of waiting) {
        const { first, count } = await list(root, each);
        // Counts all that the folder holds, not just the entries that came back, or missing would
        // be too small.
        total += count;
        for (const entry of first) {
          const path = join(each, entry.path);
          entries.push({ ...entry, path: relative(folder, path) });
          // Here entry.path is still the bare name, which is what the list of skipped folders
          // holds. Links have a type of their own and aren't followed, so a link to a parent can't
          // make a circle.
          if (entry.type === "folder" && !UNINTERESTING.includes(entry.path)) inside.push(path);
        }
      }
      waiting = inside;
    }
    const shown = entries.sort((one, other) => (one.path < other.path ? -1 : 1)).slice(0, MAX_ENTRIES);
    // If the limit were 100, a folder with 130 files would give 100 shown and 30 missing. Folders
    // that weren't opened add nothing to this number.
    const missing = total - shown.length;
    return {
      success: true,
      data: { path: folder, entries: shown, truncated: missing > 0, ...(missing > 0 && { missing }) },
    };
  },
};

/** Folders that are listed, but not looked into. */
const UNINTERESTING = [".git", "node_modules", "__pycache__", ".venv"];

/** The first by their names, as many as can be shown at most, and how many there are. */
async function list(root: string, folder: string): Promise<{ first: Listed[]; count: number }> {
  // The star stands for some child of the folder; dirname takes it off again, and the folder that
  // remains is read.
  return within(root, join(folder, "*"), async (name) => {
    const held = dirname(name);
    const found = await readdir(held, { withFileTypes: true });
    const inOrder = found.sort((one, other) => (one.name < other.name ? -1 : 1));
    const first = inOrder.slice(0, MAX_ENTRIES).map(async (entry): Promise<Listed> => {
      if (entry.isDirectory()) return { path: entry.name, type: "folder" };
      if (entry.isSymbolicLink()) return { path: entry.name, type: "link" };
      if (!entry.isFile()) return { path: entry.name, type: "other" };
      // A file that vanishes after readdir, or can't be examined, is still listed, just without a
      // size.
      const known = await lstat(join(held, entry.name)).catch(() => null);
      return { path: entry.name, type: "file", ...(known && { size: known.size }) };
    });
    return { first: await Promise.all(first), count: found.length };
  });
}
