import type { LocalFilePreviewFormat } from "./registry.ts";

/** What this room draws by itself. Each viewer loads with its first file. */
export const FORMATS: readonly LocalFilePreviewFormat[] = [];
