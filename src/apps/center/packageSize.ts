import { withDecimals } from "#src/services/figures.ts";

const KILOBYTE = 1024;

/** How large an app is, in words; null where there is nothing to download yet. */
export function formatAppPackageSize(bytes: number | undefined): string | null {
  if (bytes === undefined || !Number.isFinite(bytes) || bytes <= 0) return null;
  if (bytes >= KILOBYTE ** 3) return `${withDecimals(bytes / KILOBYTE ** 3, 1)} GB`;
  if (bytes >= KILOBYTE ** 2) return `${withDecimals(bytes / KILOBYTE ** 2, 1)} MB`;
  return `${Math.ceil(bytes / KILOBYTE)} KB`;
}
