/*
 * Gives an agent two searches over the disk, one for files by glob and one for lines by regular
 * expression. Each resolves the given path through the job, builds ripgrep arguments and hands
 * search a callback that takes its output line by line. The callback counts every hit but keeps
 * only the first ones up to a limit, so a total can be larger than the list beside it. Paths are
 * answered relative to the job's root where they lie below it.
 */
import { lstat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { z } from "zod";
import { isFolder } from "../../core/files.ts";
import type { Tool, ToolJob } from "../contracts.ts";
import { DEFAULT_MATCHES, MAX_FOUND_FILES, MAX_MATCH_LENGTH, MAX_MATCHES } from "./constants.ts";
import { ToolFailure } from "./failure.ts";
import { search } from "./ripgrep.ts";

const globInput = z.object({
  glob_pattern: z
    .string()
    .min(1)
    .describe('Such as "*.ts", which is found at any depth, or "src/**/*.test.ts"'),
  path: z.string().min(1).optional().describe("Where to look; the working folder when absent"),
});

export const globSearchTool: Tool<z.infer<typeof globInput>> = {
  name: "glob_search",
  description: "Finds files by their names. Passes over what .gitignore names.",
  input: globInput,
  access: ({ path = "." }) => [{ kind: "read", path }],

  async run({ glob_pattern, path = "." }, job) {
    const place = await job.find(path, "read");
    if (!(await isFolder(place.path)))
      throw new ToolFailure("resource_not_found", "There is no such folder.");
    const files: string[] = [];
    let total = 0;
    const args = ["--files", "--glob", glob_pattern, "--sort", "path"];
    // Counting goes on after the list is full, so the model can tell from total_files that there
    // were more.
    const onLine = (line: string) => {
      total++;
      if (files.length < MAX_FOUND_FILES) files.push(join(place.path, line));
    };
    const { isCut } = await search(place, args, onLine, job.signal);
    return {
      success: true,
      data: { files: files.map((file) => shortName(file, job)), total_files: total, ...(isCut && CUT) },
    };
  },
};

const grepInput = z.object({
  pattern: z.string().min(1).describe("A regular expression"),
  path: z.string().min(1).optional().describe("A folder or file; the working folder when absent"),
  glob: z.string().min(1).optional().describe('Only in such files, like "*.ts"'),
  case_insensitive: z.boolean().optional(),
  max_results: z.number().int().min(1).max(MAX_MATCHES).optional(),
});

interface Match {
  file: string;
  line: number;
  text: string;
}

export const grepSearchTool: Tool<z.infer<typeof grepInput>> = {
  name: "grep_search",
  description:
    "Finds lines in files. Passes over what .gitignore names, and over files that hold keys or passwords.",
  input: grepInput,
  access: ({ path = "." }) => [{ kind: "read", path }],

  async run(input, job) {
    const { pattern, path = ".", glob, case_insensitive, max_results = DEFAULT_MATCHES } = input;
    const place = await job.find(path, "read");
    const isFile = (await lstat(place.path)).isFile();
    const folder = isFile ? dirname(place.path) : place.path;
    const matches: Match[] = [];
    const files = new Set<string>();
    let total = 0;
    // With --json, ripgrep also reports where files begin and end and a summary, so only lines
    // that readMatch accepts are counted.
    const onLine = (line: string) => {
      const match = readMatch(line);
      if (!match) return;
      total++;
      const file = shortName(join(folder, match.file), job);
      files.add(file);
      if (matches.length < max_results) matches.push({ ...match, file });
    };
    // --regexp takes the next argument as the pattern even when it starts with a dash, and "--"
    // ends the options before the path.
    const args = [
      "--json",
      "--sort",
      "path",
      ...(case_insensitive ? ["--ignore-case"] : []),
      ...(glob ? ["--glob", glob] : []),
      "--regexp",
      pattern,
      "--",
      isFile ? `./${basename(place.path)}` : "./",
    ];
    // A single file is searched from its parent folder, because the reported names are joined to
    // that folder again in onLine.
    const { isCut } = await search({ ...place, path: folder }, args, onLine, job.signal);
    const lines = matches.map(({ file, line, text }) => `${file}:${line}:${text}`);
    return {
      success: true,
      data: {
        matches,
        output: lines.join("\n") || "No matches found.",
        total_matches: total,
        total_files: files.size,
        ...(isCut && CUT),
      },
    };
  },
};

const CUT = { truncated: true, note: "The search took too long and was ended. Look in a smaller folder." };

/** Reads one line of ripgrep's own report; whatever is no match says nothing here. */
function readMatch(line: string): Match | null {
  const { type, data } = JSON.parse(line);
  if (type !== "match") return null;
  // ripgrep leaves out text for a line that isn't valid UTF-8, which then counts as a match with
  // empty text.
  const text = String(data.lines.text ?? "").replace(/\r?\n$/, "");
  // Submatch offsets count bytes, while slicing counts UTF-16 units. In "é=key" a match of "key"
  // starts at byte 3, and decoding those 3 bytes gives "é=", so 2.
  const before = Buffer.from(text)
    .subarray(0, data.submatches?.[0]?.start ?? 0)
    .toString().length;
  return { file: data.path.text ?? "", line: data.line_number ?? 0, text: around(text, before) };
}

/** The part of a long line that was looked for. */
function around(text: string, place: number): string {
  if (text.length <= MAX_MATCH_LENGTH) return text;
  // A quarter of the room goes to what stands before the match. If the limit were 200, a match at
  // 500 would show 450 to 650, and one at 30 would start at 0. The ellipses come on top of the
  // limit.
  const start = Math.max(0, place - MAX_MATCH_LENGTH / 4);
  const end = start + MAX_MATCH_LENGTH;
  return `${start > 0 ? "… " : ""}${text.slice(start, end)}${end < text.length ? " …" : ""}`;
}

/** A path as the model would name it. */
function shortName(path: string, { root }: ToolJob): string {
  // With the root /work, /work/src/a.ts becomes src/a.ts. The root itself gives an empty way and
  // /etc/hosts one that starts with "..", so both keep their full path.
  const way = relative(root, path);
  return way && !way.startsWith("..") ? way : path;
}
