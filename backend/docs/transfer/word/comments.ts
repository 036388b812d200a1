import type { Archive } from "#machine/archive.ts";
import type { ImportedThread } from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { newId } from "#protocol/ids.ts";
import { unescapeXml } from "#protocol/unescapeXml.ts";

/** What somebody said in Word, and what others answered. */
export interface WordThread {
  /** The number of its first comment, which the text names. */
  id: string;
  messages: string[];
  is_resolved: boolean;
}

export async function readComments(archive: Archive): Promise<WordThread[]> {
  const read = async (name: string) => Buffer.from((await archive.read(name)) ?? []).toString();
  const comments = await read("word/comments.xml");
  if (!comments) return [];
  const more = new Map(
    [...(await read("word/commentsExtended.xml")).matchAll(/<w15:commentEx\s[^>]*>/g)].map(([comment]) => [
      valueOf(comment, "w15:paraId"),
      comment,
    ]),
  );
  const threads = new Map<string, WordThread>();
  for (const [, start = "", content = ""] of comments.matchAll(/(<w:comment\s[^>]*>)([^]*?)<\/w:comment>/g)) {
    const id = valueOf(start, "w:id");
    const words = content.split("</w:p>").map(wordsOf).join("\n").trim();
    if (!id || !words) continue;
    const message = withAuthor(start, words);
    // the last paragraph stands for its comment
    const own = [...content.matchAll(/<w:p\s[^>]*>/g)].at(-1)?.[0] ?? "";
    const paragraph = valueOf(own, "w14:paraId");
    const about = more.get(paragraph) ?? "";
    const answered = threads.get(valueOf(about, "w15:paraIdParent"));
    if (answered) answered.messages.push(message);
    else
      threads.set(paragraph || `comment ${id}`, {
        id,
        messages: [message],
        is_resolved: /^(?:1|true|on)$/.test(valueOf(about, "w15:done")),
      });
  }
  return [...threads.values()];
}

// ---- What others have changed in it

const CHANGES = /(?:<w:(ins|del|moveTo|moveFrom)\s[^>]*(?<!\/)>[^]*?<\/w:\1>\s*)+/g;
/** Beyond the numbers that files give their own comments. */
const FIRST_CHANGE = 1_000_000_000;
/** Of a text that somebody has written anew, all further changes stand in the last comment. */
export const MOST_CHANGES = 500;

/**
 * Word keeps beside the text what it was before each change, until somebody takes or refuses that. Here the text has the
 * changes, and a comment at each says who made it, and of what.
 */
export function withChangesAsComments(xml: string): { xml: string; threads: WordThread[] } {
  const threads: WordThread[] = [];
  const marked = xml.replace(CHANGES, (changes) => {
    const words = { del: "", ins: "" };
    for (const [, kind = "", content = ""] of changes.matchAll(CHANGE))
      if (/^(?:del|moveFrom)$/.test(kind)) words.del += wordsOf(content.replaceAll("w:delText", "w:t"));
      else words.ins += wordsOf(content);
    const lines = [words.del.trim() && `− ${words.del.trim()}`, words.ins.trim() && `+ ${words.ins.trim()}`];
    if (!lines.some(Boolean)) return changes;
    const message = withAuthor(changes, lines.filter(Boolean).join("\n"));
    if (threads.length === MOST_CHANGES) {
      threads.at(-1)!.messages[0] += `\n\n${message}`;
      return changes;
    }
    const id = String(FIRST_CHANGE + threads.length);
    threads.push({ id, messages: [message], is_resolved: false });
    return `<w:commentRangeStart w:id="${id}"/>${changes}<w:commentRangeEnd w:id="${id}"/>`;
  });
  return { xml: marked, threads };
}

const CHANGE = /<w:(ins|del|moveTo|moveFrom)\s[^>]*(?<!\/)>([^]*?)<\/w:\1>/g;

/** What somebody has said who may not be here. */
export function said(author: string, date: string, words: string): string {
  const by = [author, date.slice(0, 10)].filter(Boolean).join(", ");
  return by ? `${by}:\n${words}` : words;
}

const withAuthor = (tag: string, words: string) =>
  said(valueOf(tag, "w:author"), valueOf(tag, "w:date"), words);

const valueOf = (tag: string, name: string) =>
  unescapeXml(new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? "");

const wordsOf = (xml: string) =>
  [...xml.matchAll(/<w:t(?:\s[^>]*)?>([^<]*)|<w:(?:br|cr|tab)(?=[\s/])/g)]
    .map(([tag, words]) => (words === undefined ? (tag === "<w:tab" ? "\t" : "\n") : unescapeXml(words)))
    .join("");

// ---- Where they stand

/** Signs that mark a comment in the text, with the thread's number between the first or second one and the last one. */
export const SIGN = { start: "\uE009", end: "\uE00A", close: "\uE00B" };
const SIGNS = /([\uE009\uE00A])(\d+)\uE00B/;

export const withoutSigns = (text: string) => text.replace(new RegExp(SIGNS, "g"), "");

const TOKENS =
  /<w:p(?=[\s>])[^>]*>|<\/w:p>|<w:r(?=[\s>])[^>]*>|<w:comment(RangeStart|RangeEnd|Reference)\s[^>]*?w:id="(\d+)"[^>]*>/g;

/** Words with signs stand where a comment begins and ends: whoever reads the text passes over all others. */
export function withCommentSigns(xml: string, threads: readonly WordThread[]): string {
  if (threads.length === 0) return xml;
  const known = new Set(threads.map(({ id }) => id));
  const parts: string[] = [];
  const begun = new Set<string>();
  let [at, depth, lastEnd, waiting] = [0, 0, 0, ""];
  for (const token of xml.matchAll(TOKENS)) {
    const [tag, kind, id = ""] = token;
    parts.push(xml.slice(at, token.index));
    at = token.index + tag.length;
    const sign = (side: string) => `${side}${id}${SIGN.close}`;
    if (!kind) {
      if (tag === "</w:p>") {
        depth -= 1;
        lastEnd = parts.length;
      } else if (tag.startsWith("<w:p") && !tag.endsWith("/>")) depth += 1;
      else if (tag.startsWith("<w:r") && waiting) {
        parts.push(asRun(waiting));
        waiting = "";
      }
      parts.push(tag);
    } else if (!known.has(id)) parts.push(tag);
    else if (kind === "Reference") {
      // some programs only say behind which words it stands
      if (!begun.has(id)) parts.push(`<w:t>${sign(SIGN.start)}${sign(SIGN.end)}</w:t>`);
    } else if (kind === "RangeStart") {
      begun.add(id);
      if (depth > 0) parts.push(asRun(sign(SIGN.start)));
      else waiting += sign(SIGN.start);
    } else if (depth > 0) parts.push(asRun(sign(SIGN.end)));
    // between two paragraphs it belongs to the first one
    else if (lastEnd > 0) parts[lastEnd] = asRun(sign(SIGN.end)) + parts[lastEnd];
  }
  return parts.join("") + xml.slice(at);
}

const asRun = (words: string) => `<w:r><w:t>${words}</w:t></w:r>`;

interface Place {
  /** The number of the block at the top of the document, and how many letters of it stand before the place. */
  block: number;
  offset: number;
  /** The comment's place in the whole text. */
  at: number;
}

const CONTEXT = 80;
const LONGEST_QUOTE = 1_000;

/** Takes the signs out of the text, and says where the comments stand there. */
export function placeComments(
  document: DocumentNode,
  threads: readonly WordThread[],
): { document: DocumentNode; comments: ImportedThread[] } {
  if (threads.length === 0) return { document, comments: [] };
  const [starts, ends] = [new Map<string, Place>(), new Map<string, Place>()];
  let [text, block, offset] = ["", 0, 0];
  const visit = (node: DocumentNode): DocumentNode[] => {
    if (node.text === undefined) {
      const content = node.content?.flatMap(visit);
      if (node.content?.some((child) => child.text !== undefined)) text += "\n";
      return [{ ...node, ...(content && { content }) }];
    }
    const [first = "", ...others] = node.text.split(SIGNS);
    let left = first;
    const pass = (words: string) => {
      text += words;
      offset += words.length;
    };
    pass(first);
    for (let index = 0; index < others.length; index += 3) {
      const [side, id, words] = others.slice(index, index + 3) as [string, string, string];
      (side === SIGN.start ? starts : ends).set(id, { block, offset, at: text.length });
      left += words;
      pass(words);
    }
    return left ? [{ ...node, text: left }] : [];
  };
  const content = (document.content ?? []).flatMap((node, index) => {
    [block, offset] = [index, 0];
    return visit({ ...node, attrs: { ...node.attrs, blockId: newId() } });
  });

  const comments = threads.map(({ id, ...thread }): ImportedThread => {
    const start = starts.get(id) ?? ends.get(id);
    const end = ends.get(id) ?? start;
    if (!start || !end) return { ...thread, scope: "document", anchor: {}, selected_text: "" };
    const blocks = content.slice(start.block, end.block + 1);
    const selected_text = text.slice(start.at, end.at).trim().slice(0, LONGEST_QUOTE).toWellFormed();
    const idOf = (node: DocumentNode | undefined) => String(node?.attrs?.["blockId"]);
    if (!selected_text) {
      const { type } = blocks[0]!;
      const anchor = { version: 1 as const, block_ids: [idOf(blocks[0])], block_type: type };
      return { ...thread, scope: "block", anchor, selected_text };
    }
    const anchor = {
      version: 1 as const,
      block_ids: [...new Set([idOf(blocks[0]), idOf(blocks.at(-1))])],
      selected_text,
      start_offset: start.offset,
      end_offset: end.offset,
      prefix_text: text.slice(Math.max(0, start.at - CONTEXT), start.at).toWellFormed(),
      suffix_text: text.slice(end.at, end.at + CONTEXT).toWellFormed(),
    };
    return { ...thread, scope: "text_range", anchor, selected_text };
  });
  return { document: { ...document, content }, comments };
}
