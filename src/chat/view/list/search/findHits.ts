import { plainWords } from "#protocol/plainWords.ts";
import { blocksOf, textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";

/** One place where the words stand. */
export interface Hit {
  messageId: string;
  /** Which of the hits in the same message it is, from 0. */
  place: number;
}

/** Wherever somebody said these words, in the order of the conversation. */
export function findHits(messages: readonly ChatMessage[], words: string): Hit[] {
  // "a **bold** word" reads "a bold word"; somebody may also look for the stars
  const sought = plainWords(words) || words.trim();
  if (!sought) return [];
  return messages.flatMap((message) => {
    const said = wordsOf(message);
    const text = plainWords(words) ? said.plain : said.written;
    return Array.from({ length: countIn(text, sought.toLowerCase()) }, (_, place) => ({
      messageId: message.id,
      place,
    }));
  });
}

interface Said {
  written: string;
  plain: string;
}

const known = new WeakMap<ChatMessage, Said>();

function wordsOf(message: ChatMessage): Said {
  const said = known.get(message);
  if (said) return said;
  const blocks = blocksOf(message).map(({ block }) => block);
  const written = (message.role === "assistant" && textOfBlocks(blocks)) || (message.content ?? "");
  const read = { written: written.toLowerCase(), plain: plainWords(written).toLowerCase() };
  known.set(message, read);
  return read;
}

function countIn(text: string, sought: string): number {
  let count = 0;
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + sought.length)) count++;
  return count;
}
