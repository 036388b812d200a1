/** What one call gives at most: enough for most files, and little enough for a model to keep. */
export const MAX_RESULT_BYTES = 60_000;
export const MAX_READ_LINES = 2_000;
/** No paragraph is as long: such lines are data, and would use up the rest. */
export const MAX_LINE_LENGTH = 10_000;

export const MAX_ENTRIES = 500;
export const MAX_DEPTH = 5;

export const MAX_FOUND_FILES = 200;
export const DEFAULT_MATCHES = 100;
export const MAX_MATCHES = 500;
export const MAX_MATCH_LENGTH = 400;
export const SEARCH_LIMIT_MS = 10_000;

/** A comparison that takes longer than this is shown as if everything had changed. */
export const DIFF_LIMIT_MS = 1_000;

/** How much of a file's changes is kept: they stand in the conversation, and every window draws them. */
export const MAX_DIFF_LENGTH = 100_000;

/** How much of a command's output the model and the card get; the rest is in a file. */
export const OUTPUT_HEAD = 8_000;
export const OUTPUT_TAIL = 16_000;
/** How large the output of a command gets that prints without end. */
export const MAX_OUTPUT_FILE_BYTES = 20 * 1024 * 1024;

export const DEFAULT_COMMAND_MS = 120_000;
export const MAX_COMMAND_MS = 30 * 60_000;
export const PROGRESS_MS = 500;
export const PROGRESS_TEXT = 8_000;

/** How deep subagents start others, which do the work themselves. */
export const MAX_SUBAGENT_DEPTH = 2;

/** An agent without these can hardly work, however little its model holds. */
export const LEAST_TOOLS = 6;
