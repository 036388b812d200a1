import { UPLOAD_PRESETS, type UploadPresetRecord } from "#protocol/api/storage.ts";
import { failure } from "../core/failure.ts";
import { storageFailure } from "./failures.ts";

const MEGABYTE = 1024 * 1024;
const GIGABYTE = 1024 * MEGABYTE;

/** The computer needs room for everything else, and so does the database. */
const KEPT_FREE = GIGABYTE;
const WARNINGS = [
  { level: "critical", below: GIGABYTE },
  { level: "warning", below: 5 * GIGABYTE },
];

const PLAN_WARNINGS = [
  { level: "critical", from: 0.95 },
  { level: "warning", from: 0.8 },
];

/** The disk on which the files lie, in bytes. */
export interface Disk {
  free: number;
  size: number;
}

/** How much room there is for files on a disk. */
export const roomOn = ({ free }: Disk): number => Math.max(0, free - KEPT_FREE);

/** Refuses what is too large by itself or finds no room; else tells how full the disk then is. */
export function checkLimits(file: { contentType: string; size: number }, disk: Disk) {
  const { maxSize } = presetOf(file.contentType);
  if (file.size > maxSize)
    throw storageFailure("FILE_TOO_LARGE", { values: { megabytes: maxSize / MEGABYTE } });
  if (file.size > roomOn(disk)) throw failure("DISK_FULL");
  const free = disk.free - file.size;
  const level = WARNINGS.find(({ below }) => free - KEPT_FREE < below)?.level;
  return level ? { level, usage_percent: (1 - free / disk.size) * 100 } : undefined;
}

/** Tells how full an organisation's plan is, by the share that is used, before it refuses anything. */
export function warnOfPlan(used: number | null) {
  const level = PLAN_WARNINGS.find(({ from }) => used !== null && used >= from)?.level;
  return level ? { level, usage_percent: used! * 100 } : undefined;
}

function presetOf(contentType: string): UploadPresetRecord {
  const preset = Object.values<UploadPresetRecord>(UPLOAD_PRESETS).find(({ accept }) =>
    accept?.includes(contentType),
  );
  return preset ?? UPLOAD_PRESETS.FILE;
}
