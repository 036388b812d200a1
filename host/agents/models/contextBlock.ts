/** What the person didn't type: the model must be able to tell it apart. */
export function contextBlock(type: string, text: string): string {
  return `<context type="${type}">\n${text.replaceAll("</context>", "<\\/context>")}\n</context>`;
}

/** Marks a message that a program has sent, so that the windows know, too. */
export const NEWS = "push-notification";
