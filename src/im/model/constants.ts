/** Conversations whose messages a window keeps, so that going back to one shows it at once. */
export const KEPT_CONVERSATIONS = 20;
/** Messages of the conversation on screen, while it follows the newest ones. */
export const KEPT_MESSAGES = 2_000;
/** So many more come before the oldest go: to draw all anew with each message would double the work. */
export const SPARE_MESSAGES = 200;
/** A change that overtook another one waits so long for it before the window asks. */
export const GAP_MS = 200;
/** How long after a question without an answer it is asked again. */
export const ASK_AGAIN_MS = 5_000;
/** How often reading is noted: in a busy group people don't see every single message count as read. */
export const READ_EVERY_MS = 300;
/** Between two reports of how far the person has read; the longer one in groups where nobody hears of it. */
export const READ_REPORT_MS = { usual: 1_000, quiet: 5_000 } as const;
/** A message that couldn't be sent for so long isn't sent by itself any more: its moment may have passed. */
export const OUTBOX_MS = 60 * 60 * 1_000;
/** How long changes are gathered: several in a row bring one reading of the list. */
export const RELOAD_MS = 2_000;
/** How large a group can be in which all hear who is writing. */
export const TYPING_GROUP = 20;
/** Somebody counts as writing for so long after their last letter; their window tells it a little more often. */
export const TYPING_MS = { shown: 5_000, told: 3_000 } as const;
/** Most characters of a message in its conversation's row. */
export const PREVIEW_LENGTH = 80;
/** Most characters of a message that another one answers. */
export const QUOTE_LENGTH = 120;
/** The colours that new labels are offered, one after the other. */
export const LABEL_COLORS = [
  "#0ea5a4",
  "#d97706",
  "#7c3aed",
  "#2563eb",
  "#db2777",
  "#16a34a",
  "#64748b",
] as const;
/** How many people's names stand for a group that has no name of its own. */
export const NAMES_OF_GROUP = 5;
/** Words of one person that follow each other so soon stand below one name. */
export const GROUP_MS = 5 * 60 * 1_000;
/** A message beyond either shows its beginning, of so many characters. */
export const LONG_MESSAGE = { characters: 1_200, lines: 25 } as const;
/** The preview rather ends with a line than within one, if that begins so late. */
export const PREVIEW_LINE_FROM = 900;
/** How many long messages stay open when their row is drawn anew. */
export const KEPT_OPEN = 100;
/** After how long somebody who waits for an agent reads that it may take a while. */
export const SLOW_REPLY_MS = 15_000;
/** How high a row is taken to be before it was drawn. */
export const ROW_PX = { message: 64, system: 28 } as const;
/** Pixels from the upper edge at which older messages are fetched: a screenful before they are needed. */
export const LOAD_MORE_PX = 800;
/** The connection may come back before anybody needs to know. */
export const AWAY_MS = 2_000;
/** Most characters of an instruction for somebody else's agent. */
export const PROMPT_LENGTH = 8_000;
/** Characters that somebody adds to a message about which they ask an agent. */
export const AGENT_CONTEXT_LENGTH = 2_000;
/** How many characters before the limit a message begins to say how many are left. */
export const COUNTED_BEFORE_LIMIT = 1_000;
