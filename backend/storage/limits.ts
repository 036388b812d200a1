import { UPLOAD_PRESETS, type UploadPresetRecord } from "#protocol/api/storage.ts";
import { storageFailure } from "./failures.ts";

const MEGABYTE = 1024 * 1024;

/** What one organisation may keep. */
const QUOTA = 10 * 1024 * MEGABYTE;
const WARNINGS = [
  { level: "critical", from: 95 },
  { level: "warning", from: 80 },
];

/** Refuses what is too large by itself or finds no room; else tells how full the storage then is. */
export function checkLimits(file: { contentType: string; size: number }, used: number) {
  const { maxSize } = presetOf(file.contentType);
  if (file.size > maxSize)
    throw storageFailure("FILE_TOO_LARGE", { values: { megabytes: maxSize / MEGABYTE } });
  if (used + file.size > QUOTA) throw storageFailure("STORAGE_QUOTA_EXCEEDED");
  const usage_percent = ((used + file.size) / QUOTA) * 100;
  const level = WARNINGS.find(({ from }) => usage_percent >= from)?.level;
  return level && { level, usage_percent };
}

function presetOf(contentType: string): UploadPresetRecord {
  const preset = Object.values<UploadPresetRecord>(UPLOAD_PRESETS).find(({ accept }) =>
    accept?.includes(contentType),
  );
  return preset ?? UPLOAD_PRESETS.FILE;
}
