import type { FileFilter } from "#protocol/host/files.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "./log.ts";

export type SaveResult = { status: "saved"; path: string } | { status: "cancelled" } | { status: "fallback" };

const log = createLogger("SaveBlob");

/** The browser needs the address until it has started the download. */
const REVOKE_AFTER_MS = 60_000;

/**
 * Asks where to save a generated file and writes it there. "fallback": it went to the browser's downloads
 * instead, because the host has no dialog or could not write.
 */
export async function saveBlobWithDialog(blob: Blob, name: string): Promise<SaveResult> {
  // what people call their things may look like a path, or like nothing that a system can keep
  const fileName = name.replace(/[\\/:*?"<>|]/g, "_");
  const bridge = norvane();
  if (!bridge?.showSaveDialog || !bridge.fileSystem?.writeBinaryFile) return downloadInstead(blob, fileName);

  try {
    const path = await bridge.showSaveDialog({
      defaultPath: fileName,
      defaultDirectory: "downloads",
      filters: filtersFor(fileName),
    });
    if (!path) return { status: "cancelled" };
    const written = await bridge.fileSystem.writeBinaryFile(path, new Uint8Array(await blob.arrayBuffer()));
    if (!written.success) throw new Error(written.error || "Write failed");
    return { status: "saved", path };
  } catch (error) {
    log.error("save failed, falling back to browser download:", error);
    return downloadInstead(blob, fileName);
  }
}

/** Saves a file by the browser's own download, into its usual folder. */
export function downloadBlob(blob: Blob, fileName: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(blob);
  link.download = fileName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), REVOKE_AFTER_MS);
}

function downloadInstead(blob: Blob, fileName: string): SaveResult {
  downloadBlob(blob, fileName);
  return { status: "fallback" };
}

function filtersFor(fileName: string): FileFilter[] {
  const extension = /\.([a-z0-9]+)$/i.exec(fileName)?.[1];
  return extension ? [{ name: extension.toUpperCase(), extensions: [extension.toLowerCase()] }] : [];
}
