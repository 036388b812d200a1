/** What the person didn't type: the model must be able to tell it apart. */
export function contextBlock(type: string, text: string): string {
  return `<context type="${type}">\n${withoutBlocks(text)}\n</context>`;
}

/**
 * Takes the marks of context blocks out of what others have written: it can neither end such a block nor pass for one.
 */
export const withoutBlocks = (text: string): string => text.replaceAll(/<(?=\s*\/?\s*context\b)/gi, "<\\");

/** Marks a message that a program has sent, so that the windows know, too. */
export const NEWS = "push-notification";
