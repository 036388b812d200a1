/** A file of this computer, or one that was uploaded. */
export type FileSource = { path: string } | { fileId: string };
