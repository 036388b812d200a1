/**
 * Letters without a shape, and those that turn the order of others around: people don't see them, and models read them.
 * Some have their use between emoji and in several scripts, but never many in a row, nor behind a Latin letter: whole
 * sentences can be written in those that only choose how a sign looks.
 */
const HIDDEN =
  /[\u00ad\u200b\u202a-\u202e\u2060-\u2064\u2066-\u2069\u{e0000}-\u{e007f}]|(?!^)\ufeff|[\ufe00-\ufe0f\u{e0100}-\u{e01ef}\u200c-\u200f]{3,}|(?<=[a-z])[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]+/iu;

export const hasHiddenLetters = (text: string): boolean => HIDDEN.test(text);

const EACH = new RegExp(HIDDEN, "giu");

export const withoutHiddenLetters = (text: string): string => text.replace(EACH, "");
