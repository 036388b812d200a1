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
    let waiting = [folder];
    for (let level = 0; level < depth && entries.length < MAX_ENTRIES; level++) {
      const inside: string[] = [];
      for (const each of waiting) {
        for (const entry of await list(root, each)) {
          const path = join(each, entry.path);
          entries.push({ ...entry, path: relative(folder, path) });
          if (entry.type === "folder" && !UNINTERESTING.includes(entry.path)) inside.push(path);
        }
      }
      waiting = inside;
    }
    const shown = entries.slice(0, MAX_ENTRIES).sort((one, other) => (one.path < other.path ? -1 : 1));
    return {
      success: true,
      data: { path: folder, entries: shown, truncated: entries.length > MAX_ENTRIES },
    };
  },
};

/** Listed, but not looked into. */
const UNINTERESTING = [".git", "node_modules", "__pycache__", ".venv"];

async function list(root: string, folder: string): Promise<Listed[]> {
  return within(root, join(folder, "*"), async (name) => {
    const held = dirname(name);
    const found = await readdir(held, { withFileTypes: true });
    return Promise.all(
      found.slice(0, MAX_ENTRIES + 1).map(async (entry): Promise<Listed> => {
        if (entry.isDirectory()) return { path: entry.name, type: "folder" };
        if (entry.isSymbolicLink()) return { path: entry.name, type: "link" };
        if (!entry.isFile()) return { path: entry.name, type: "other" };
        const known = await lstat(join(held, entry.name)).catch(() => null);
        return { path: entry.name, type: "file", ...(known && { size: known.size }) };
      }),
    );
  });
}
