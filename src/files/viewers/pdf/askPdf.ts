import { createLogger } from "#src/services/log.ts";

const log = createLogger("Files");

/**
 * A pane that comes back into sight still has its last document, which was closed with it and throws at each question.
 * The next one is on its way.
 */
export function askPdf<Answer>(question: () => Answer): Answer | undefined {
  try {
    return question();
  } catch (error) {
    log.debug("a closed document was asked:", error);
    return undefined;
  }
}
