/** What the frame says of a document, once. */
export type DocxOutcome = { "norvane:docx": "shown" } | { "norvane:docx": "failed"; message: string };

/** Whether a failure means that the file is no whole document, rather than one that can't be drawn. */
export function isDamagedDocx(failure: unknown): boolean {
  const message = failure instanceof Error ? failure.message : String(failure);
  return /end of central directory|not a zip|invalid zip|corrupt(ed)? zip/i.test(message);
}
