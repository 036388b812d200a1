/** A file to look at: its bytes, or where it lies on this computer. */
export type ViewedFile = { data: Uint8Array; filePath?: undefined } | { filePath: string; data?: undefined };
