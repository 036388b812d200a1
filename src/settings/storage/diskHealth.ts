import type { DiskUse } from "#protocol/host/storage.ts";

export type DiskHealth = "healthy" | "attention" | "heavy" | "critical" | "unknown";

const GB = 1024 ** 3;

/** The limits below each of which the disk is worse off. Nothing can be uploaded with less than 1 GB. */
const LIMITS: readonly [freeBytes: number, health: DiskHealth][] = [
  [2 * GB, "critical"],
  [10 * GB, "heavy"],
  [25 * GB, "attention"],
];

export function diskHealth(disk: DiskUse["disk"]): DiskHealth {
  if (!disk) return "unknown";
  return LIMITS.find(([limit]) => disk.freeBytes < limit)?.[1] ?? "healthy";
}
