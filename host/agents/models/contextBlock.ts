/** What the person didn't type: the model must be able to tell it apart. */
export function contextBlock(type: string, text: string): string {
  return `<context type="${type}">\n${text.replaceAll(/<(?=\s*\/\s*context\s*>)/gi, "<\\")}\n</context>`;
}

/** What others have written can't pass for such a block. */
export const withoutBlocks = (text: string): string => text.replaceAll(/<(?=\s*\/?\s*context\b)/gi, "<\\");

/** Marks a message that a program has sent, so that the windows know, too. */
export const NEWS = "push-notification";
