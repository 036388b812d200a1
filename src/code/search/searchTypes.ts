/** How many matches of a file show at first, and how many in all. */
export const MATCHES_PER_FILE = 50;
export const MATCHES_IN_ALL = 500;

/** What somebody selects to look for it; more is no longer a word or a line. */
export const LONGEST_SOUGHT = 200;

/** The expression that finds these words. */
export const literally = (words: string): string => words.replaceAll(/[\\^$.*+?()[\]{}|]/g, "\\$&");

/** Whether a query has a capital letter, and so tells them from small ones. */
export const hasUppercase = (query: string): boolean => /\p{Lu}/u.test(query);
