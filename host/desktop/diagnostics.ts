import { mkdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { DiagnosticsOperations } from "#protocol/host/desktop.ts";
import { messageOf } from "../core/failure.ts";
import { writeAtomically } from "../core/files.ts";
import { safeName } from "../files/safeName.ts";

/** Saves a diagnostics bundle where the user finds it: with the downloads, else in the data folder. */
export function createSaveBundle(downloads: string, dataDir: string): DiagnosticsOperations["saveBundle"] {
  return async ({ fileName, content }) => {
    try {
      const hasDownloads = await stat(downloads).then(
        (found) => found.isDirectory(),
        () => false,
      );
      const folder = hasDownloads ? downloads : join(dataDir, "diagnostics");
      await mkdir(folder, { recursive: true });
      const path = join(folder, safeName(fileName));
      await writeAtomically(path, content, 0o600);
      return { success: true, path };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  };
}
