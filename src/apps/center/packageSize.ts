const KILOBYTE = 1024;

/** Null where there is nothing to download yet. */
export function formatAppPackageSize(bytes: number | undefined): string | null {
  if (bytes === undefined || !Number.isFinite(bytes) || bytes <= 0) return null;
  if (bytes >= KILOBYTE ** 3) return `${(bytes / KILOBYTE ** 3).toFixed(1)} GB`;
  if (bytes >= KILOBYTE ** 2) return `${(bytes / KILOBYTE ** 2).toFixed(1)} MB`;
  return `${Math.ceil(bytes / KILOBYTE)} KB`;
}
