/** Pixels from the list's upper edge at which older messages are fetched: a screenful before they are needed. */
export const LOAD_MORE_PX = 800;
/** What a row is taken to measure before it was drawn. Turns differ a lot; this is the middle of many. */
export const ROW_PX = { person: 96, notice: 36, report: 160, turn: 260 } as const;
/** For how many folds and long texts the page remembers whether they were open. */
export const KEPT_CHOICES = 500;
/** How many characters of a message are quoted in an answer to it. */
export const QUOTE_LENGTH = 500;
/** Characters of a list or table, which is parsed as a whole: beyond this it is data, and would hold up the page. */
export const LONGEST_PART = 100_000;
/** Most characters of a single paragraph, item or cell. */
export const LONGEST_PARSED = 30_000;
/** Stars, underscores and brackets in one of these: the parser's time grows with their square. */
export const MOST_MARKS = 3_000;
/** Characters that are parsed within a frame. */
export const LONGEST_AT_ONCE = 4_000;
/**
 * Lines of code in an answer: up to so many are shown as they are, else only the first ones; a whole file scrolls in a
 * box of its own.
 */
export const CODE_LINES = { whole: 40, folded: 24, scrolled: 1_000 } as const;
/** Beyond either, a person's message folds; more than a screen of one's own words is rarely read again. */
export const LONG_MESSAGE = { lines: 16, characters: 2_000 } as const;
/** How long a text stands still while words are marked: long enough to mark a few and copy them. */
export const SELECTION_HOLD_MS = 3_000;
/** An agent that shows no sign of life for so long. Models that think before they speak take half a minute. */
export const STALLED_MS = { some: 30_000, long: 90_000 } as const;
/** How long an agent works before its time shows: earlier nobody wonders about it. */
export const SHORT_ROUND_MS = 10_000;
/** The keys that lead from wherever somebody writes to what the agent waits for. */
export const ANSWER_KEYS = "Mod+.";
