/** Messages that come at once when a session is opened, and with each step upwards. */
export const FIRST_PAGE = 50;
export const OLDER_PAGE = 30;

/** Sessions of one workspace that come at once, and with each "load more": as many as the server gives of each. */
export const LIST_PAGE = 50;
/** How often a list is asked for that changes while it loads. */
export const LIST_TRIES = 4;

/** How long an archived session can be brought back with one click; as long, this window keeps its messages. */
export const ARCHIVE_UNDO_MS = 5_000;

/** Messages in one step on the way up to a message that a link or a search names. */
export const SEARCH_PAGE = 200;

/** How long after an answer's end another window may say that it was read there. */
export const READ_ELSEWHERE_MS = 2_000;

/** What another device writes comes in several messages at once: a question, its step, and what came of it. */
export const MESSAGES_SETTLE_MS = 200;

/** A window that shows a conversation deleted elsewhere has saved the words in it by then. */
export const WORDS_SAVED_MS = 10_000;

/** The name of the page for imports among those of the tasks. */
export const IMPORT_PAGE = "import";
/** How long a step back can be undone with one click: enough to look first at what was brought back. */
export const RESTORE_UNDO_MS = 15_000;
