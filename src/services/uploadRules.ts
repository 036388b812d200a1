/*
 * Decides by size and MIME type whether a file may be uploaded, and which kind it belongs to. The
 * questions all read one module-wide table of presets, which setUploadPresets changes in place, so
 * new rules hold from the next call on.
 */
import { UPLOAD_PRESETS, type UploadPresetRecord } from "#protocol/api/storage.ts";

/** What may be uploaded. The backend's own presets take the place of these after the sign-in. */

export type UploadKind = "IMAGE" | "MEDIA" | "FILE";
export type UploadVerdict = { valid: true } | { valid: false; reason: string };

const MEGABYTE = 1024 * 1024;

/**
 * A deep copy, since setUploadPresets writes into it and the imported constants must stay as they
 * are.
 */
const presets: Record<UploadKind, UploadPresetRecord> = structuredClone(UPLOAD_PRESETS);

/** Takes over the backend's rules for uploads. What it doesn't say, or doesn't say properly, keeps its rule. */
export function setUploadPresets(given: Partial<Record<string, Partial<UploadPresetRecord>>>): void {
  for (const kind of ["IMAGE", "MEDIA", "FILE"] as const) {
    const { maxSize, accept } = given[kind] ?? {};
    const preset = presets[kind];
    if (typeof maxSize === "number") preset.maxSize = maxSize;
    // A kind without a list takes any type, and a list that is handed in doesn't narrow it.
    if (Array.isArray(accept) && preset.accept) preset.accept = accept;
  }
}

export const isImageType = (type: string): boolean => accepts("IMAGE", type);
export const isMediaType = (type: string): boolean => accepts("MEDIA", type);

export function uploadKindOf(type: string): UploadKind {
  if (isImageType(type)) return "IMAGE";
  return isMediaType(type) ? "MEDIA" : "FILE";
}

export function validateUploadFile(
  { type, size }: Pick<File, "type" | "size">,
  kind: UploadKind,
): UploadVerdict {
  const { maxSize } = presets[kind];
  // A file of exactly maxSize passes. The limit is rounded down to whole megabytes: 2.5 MB gives
  // "fileTooLarge:2".
  if (size > maxSize) return { valid: false, reason: `fileTooLarge:${Math.floor(maxSize / MEGABYTE)}` };
  return accepts(kind, type) ? { valid: true } : { valid: false, reason: "unsupportedType" };
}

function accepts(kind: UploadKind, type: string): boolean {
  const { accept } = presets[kind];
  if (!accept) return true;
  // Drops parameters and case: "Text/Plain; charset=utf-8" becomes "text/plain". The entries
  // themselves are compared as they stand.
  const plain = type.toLowerCase().split(";")[0]!.trim();
  return accept.some((entry) =>
    entry.endsWith("/*") ? plain.startsWith(entry.slice(0, -1)) : plain === entry,
  );
}
