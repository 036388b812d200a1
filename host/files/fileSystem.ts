import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { FileEdit, FileSystemOperations, ReplaceInFilesResult } from "#protocol/host/files.ts";
import { attempt, messageOf } from "../core/failure.ts";
import { writeAtomically } from "../core/files.ts";
import { applyEdits } from "./edits.ts";
import type { Grants } from "./grants.ts";
import { safeName } from "./safeName.ts";

const NOT_ALLOWED = "This place was not opened in Norvane, so nothing is written there.";

/** What pages do with the user's files. Every answer says itself whether it succeeded. */
export function createFileSystem(grants: Grants, agentFolders: string): FileSystemOperations {
  return {
    ensureDefaultAgentDir: ({ organizationName, spaceName }) =>
      attempt(async () => {
        const path = join(agentFolders, safeName(organizationName), safeName(spaceName));
        await mkdir(path, { recursive: true });
        return { path };
      }),

    writeBinaryFile: (path, base64) =>
      attempt(async () => {
        const target = await grants.resolve(path);
        if (!target) throw new Error(NOT_ALLOWED);
        await writeAtomically(target, Buffer.from(base64, "base64"));
        return {};
      }),

    async replaceInFiles({ rootPath, edits }) {
      const byFile = Map.groupBy(edits, ({ file }) => file);
      const files = await Promise.all(
        [...byFile].map(([file, own]) => replaceInFile(grants, rootPath, file, own)),
      );
      const changed = files.filter(({ status }) => status === "success");
      const isComplete = changed.length === files.length;
      return {
        success: isComplete,
        status: isComplete ? "success" : changed.length > 0 ? "partial" : "failed",
        files,
        totalReplacements: edits.filter(({ file }) => changed.some((result) => result.file === file)).length,
      };
    },
  };
}

type FileResult = ReplaceInFilesResult["files"][number];

async function replaceInFile(
  grants: Grants,
  root: string,
  file: string,
  edits: FileEdit[],
): Promise<FileResult> {
  try {
    const target = await grants.resolveBelow(root, file);
    if (!target) return { file, status: "failed", reason: NOT_ALLOWED };
    const content = applyEdits(await readFile(target), edits);
    if (!content) return { file, status: "skipped", reason: "The file changed since it was searched." };
    await writeAtomically(target, content);
    return { file, status: "success" };
  } catch (error) {
    return { file, status: "failed", reason: messageOf(error) };
  }
}
