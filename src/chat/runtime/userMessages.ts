import type { ContentBlock } from "#protocol/agent/messages.ts";

/** What a person's message consists of: their words, then what they point to. */
export function buildUserContentBlocks(
  text: string,
  contextBlocks: readonly ContentBlock[] = [],
): ContentBlock[] {
  const words = text.trim();
  return [...(words ? [{ type: "text", text: words } as const] : []), ...contextBlocks];
}
