import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { DiagnosticsOperations } from "#protocol/host/desktop.ts";
import { attempt } from "../core/failure.ts";
import { isFolder, writeAtomically } from "../core/files.ts";
import { safeName } from "../core/safeName.ts";

/** Saves a diagnostics bundle where the user finds it: with the downloads, else in the data folder. */
export function createSaveBundle(downloads: string, dataDir: string): DiagnosticsOperations["saveBundle"] {
  return ({ fileName, content }) =>
    attempt(async () => {
      const folder = (await isFolder(downloads)) ? downloads : join(dataDir, "diagnostics");
      await mkdir(folder, { recursive: true });
      const path = join(folder, safeName(fileName));
      await writeAtomically(path, content, 0o600);
      return { path };
    });
}
