/** Signs that belong to the letter before them. */
const PARTS = /\p{M}|[\u1100-\u11ff]/u;

/**
 * Text with whole letters. Macs take those of names apart: such a "한" looks like any other, and no search and no column's
 * name finds it.
 */
export const composed = (text: string): string => (PARTS.test(text) ? text.normalize("NFC") : text);
