/**
 * Turns each CRLF pair or lone CR into one LF.
 */
export const normalizeLineEndings = (text: string) => text.replace(/\r\n?/g, "\n");
