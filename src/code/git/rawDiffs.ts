import { norvane } from "#src/bridge/host.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { secretKindOfName } from "#protocol/secretNames.ts";
import { compareNames } from "#src/services/names.ts";
import { unquoted } from "./changeFiles.ts";
import { isUntracked } from "./fileStatus.ts";
import { joinPath } from "./worktrees/location.ts";

/** Changes in git's own form, as people send them to others. */
export type RawDiffResult =
  | {
      ok: true;
      scope: "staged" | "workspace";
      files: string[];
      diff: string;
      /** Whether the text goes on where this one ends. */
      truncated?: true;
      /** Files that are named, but not shown: they hold keys or passwords. */
      secretFiles: string[];
    }
  | { ok: false; scope: "staged" | "workspace"; reason: "diff_failed"; error: string };

const ask = async (rootPath: string, ...args: string[]) => {
  try {
    const found = await norvane()?.git?.rawDiff?.(rootPath, args);
    return found ?? { success: false as const, error: "rawDiff failed" };
  } catch (error) {
    return { success: false as const, error: error instanceof Error ? error.message : String(error) };
  }
};

const namesIn = (text: string) => text.split("\n").filter(Boolean).map(unquoted);

/** What goes into the next commit. */
export async function collectStagedRawDiff(rootPath: string): Promise<RawDiffResult> {
  const scope = "staged";
  const [names, diff] = await Promise.all([
    ask(rootPath, "--cached", "--name-only"),
    ask(rootPath, "--cached"),
  ]);
  for (const answer of [names, diff])
    if (!answer.success) return { ok: false, scope, reason: "diff_failed", error: answer.error };
  return { ok: true, scope, ...withoutSecrets(textOf(diff), namesIn(textOf(names)), isCut(diff)) };
}

/** What doesn't, with the files that git doesn't know yet. */
export async function collectWorkspaceRawDiff(rootPath: string): Promise<RawDiffResult> {
  const scope = "workspace";
  const [names, diff, status] = await Promise.all([
    ask(rootPath, "--name-only"),
    ask(rootPath),
    norvane()?.git?.getStatus?.(rootPath),
  ]);
  for (const answer of [names, diff, status])
    if (!answer?.success)
      return { ok: false, scope, reason: "diff_failed", error: answer?.error ?? "workspace collect failed" };
  const untracked = Object.entries(status?.success ? status.entries : {})
    .filter(([, entry]) => isUntracked(entry))
    .map(([path]) => path)
    .toSorted(compareNames);
  const tracked = withoutSecrets(textOf(diff), namesIn(textOf(names)), isCut(diff));
  const added = await previewUntrackedFiles(rootPath, untracked);
  const truncated = tracked.truncated || added.truncated;
  return {
    ok: true,
    scope,
    files: [...new Set([...tracked.files, ...untracked])].toSorted(compareNames),
    diff: [tracked.diff, ...added.diffs].filter((part) => part.trim()).join("\n"),
    secretFiles: [...tracked.secretFiles, ...added.secretFiles],
    ...(truncated && { truncated }),
  };
}

type Answer = Awaited<ReturnType<typeof ask>>;
const textOf = (answer: Answer) => (answer.success ? answer.diff : "");
const isCut = (answer: Answer) => answer.success && answer.isCut === true;

const isSecret = (path: string) => secretKindOfName(fileNameOf(path)) !== undefined;

function withoutSecrets(diff: string, files: string[], isCutShort: boolean) {
  // "cc": of a file with a conflict
  const parts = diff.split(/^(?=diff --(?:git|cc) )/m);
  const hidden = new Set(files.filter(isSecret));
  const shown = parts.filter((part) => {
    const names = namesOfPart(part);
    const isHidden = names.some(isSecret);
    // under its new name a file holds the same keys
    if (isHidden) for (const name of names) hidden.add(name);
    return !isHidden;
  });
  return {
    files,
    secretFiles: files.filter((path) => hidden.has(path)),
    diff: shown.join("").trimEnd(),
    ...(isCutShort && { truncated: true as const }),
  };
}

/** The former and the present name of a file, where any of its lines show. */
function namesOfPart(part: string): string[] {
  const [head = ""] = part.split(/^@@/m, 1);
  return Array.from(head.matchAll(/^(?:---|\+\+\+) (.+?)\t?$/gm), ([, name = ""]) =>
    unquoted(name).replace(/^[ab]\//, ""),
  );
}

/** How many letters all new files have together. */
const MAX_LETTERS = 200_000;

async function previewUntrackedFiles(rootPath: string, paths: readonly string[]) {
  const diffs: string[] = [];
  const secretFiles: string[] = [];
  let [left, truncated] = [MAX_LETTERS, undefined as true | undefined];
  for (const path of paths) {
    if (isSecret(path)) {
      secretFiles.push(path);
      continue;
    }
    if (left <= 0) {
      truncated = true;
      break;
    }
    const found = await norvane()?.fileSystem?.readText?.(joinPath(rootPath, path), { asKept: true });
    if (!found?.success) continue;
    const text = found.text.slice(0, left);
    if (text.length < found.text.length) truncated = true;
    left -= text.length;
    if (text.trim()) diffs.push(newFileDiff(path, text));
  }
  return { diffs, secretFiles, truncated };
}

/** The changes of a new file as git would show them, had somebody told it about it. */
function newFileDiff(path: string, text: string): string {
  const hasEnd = text.endsWith("\n");
  const lines = (hasEnd ? text.slice(0, -1) : text).split("\n");
  return [
    `diff --git a/${path} b/${path}`,
    "new file mode 100644",
    "--- /dev/null",
    `+++ b/${path}`,
    `@@ -0,0 +1${lines.length === 1 ? "" : `,${lines.length}`} @@`,
    ...lines.map((line) => `+${line}`),
    ...(hasEnd ? [] : ["\\ No newline at end of file"]),
  ].join("\n");
}
