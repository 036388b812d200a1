import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";

/**
 * Blocks that were read from changed Markdown, with all that Markdown can't tell of those in whose place they stand:
 * their ids, underlines, colours, the sizes of pictures. What the change didn't touch stays the same object.
 */
export function keepUnwritten(
  before: readonly DocumentNode[],
  after: readonly DocumentNode[],
): DocumentNode[] {
  const { start, end } = alike(before.map(textOf), after.map(textOf));
  const changed = before.slice(start, before.length - end);
  return [
    ...before.slice(0, start),
    ...after.slice(start, after.length - end).map((node, index) => merge(changed[index], node)),
    ...before.slice(before.length - end),
  ];
}

/** How many stay the same at both ends. */
function alike(before: readonly string[], after: readonly string[]) {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return { start, end };
}

/** What a node says in Markdown, whichever block it needs around it for that. */
function textOf(node: DocumentNode): string {
  const around = AROUND[node.type];
  return around
    ? textOf({ type: around, content: [node] })
    : documentToMarkdown({ type: "doc", content: [node] }, { whole: true });
}

const AROUND: Record<string, string> = {
  tableCell: "tableRow",
  tableHeader: "tableRow",
  tableRow: "table",
  listItem: "bulletList",
  taskItem: "taskList",
};

const WORDS = ["paragraph", "heading"];
/** Attributes that Markdown knows nothing of. */
const UNWRITTEN = ["blockId", "colwidth"];

const isCell = ({ type }: DocumentNode) => type === "tableCell" || type === "tableHeader";

function merge(before: DocumentNode | undefined, after: DocumentNode): DocumentNode {
  if (!before) return after;
  // the first row of a table always looks like its header
  const type = isCell(before) && isCell(after) ? before.type : after.type;
  const isSame = before.type === type;
  const kept = Object.entries(before.attrs ?? {}).filter(
    ([name, value]) => value != null && (name === "blockId" || (isSame && UNWRITTEN.includes(name))),
  );
  const attrs = { ...after.attrs, ...Object.fromEntries(kept) };
  const isWords = WORDS.includes(before.type) && WORDS.includes(after.type);
  const content = isWords
    ? mergeWords(before.content, after.content)
    : isSame && type !== "codeBlock"
      ? after.content && keepUnwritten(before.content ?? [], after.content)
      : after.content;
  return {
    type,
    ...(Object.keys(attrs).length > 0 && { attrs }),
    ...(content && content.length > 0 && { content }),
  };
}

// ---- Words

/** A letter, or something that stands among letters, such as a picture. */
interface Letter {
  text: string;
  /** The letter with the marks that Markdown knows, so that words which only become bold are new ones. */
  seen: string;
  node: DocumentNode;
}

/** The words at both ends that stayed as they were, and between them those that are new. */
function mergeWords(before: DocumentNode[] = [], after: DocumentNode[] = []): DocumentNode[] {
  const [old, now] = [lettersOf(before), lettersOf(after)];
  const { start, end } = alike(
    old.map(({ seen }) => seen),
    now.map(({ seen }) => seen),
  );
  const letters = [
    ...old.slice(0, start),
    ...now.slice(start, now.length - end),
    ...old.slice(old.length - end),
  ];
  const words: DocumentNode[] = [];
  let last: DocumentNode | undefined;
  for (const { text, node } of letters) {
    const goesOn = last === node || (last?.type === "text" && marksOf(last) === marksOf(node));
    if (node.type !== "text") {
      if (node !== last) words.push(node);
    } else if (goesOn) words.at(-1)!.text += text;
    else words.push({ ...node, text });
    last = node;
  }
  return words;
}

const marksOf = ({ marks = [] }: DocumentNode) => JSON.stringify(marks);

const lettersOf = (nodes: readonly DocumentNode[]): Letter[] =>
  nodes.flatMap((node): Letter[] => {
    const marks = (node.marks ?? [])
      .flatMap(({ type, attrs }) => (WRITTEN_MARKS.has(type) ? [`${type} ${String(attrs?.href ?? "")}`] : []))
      .sort()
      .join();
    // an emoji is written as its name
    const text = node.type === "emoji" ? String(node.attrs?.name ?? "") : node.text;
    if (text === undefined) return [{ text: "", seen: `${textOf(node)} ${marks}`, node }];
    // blanks at the ends of marked words are written beside their signs
    return Array.from(text, (letter) => ({
      text: letter,
      seen: letter.trim() ? `${letter} ${marks}` : letter,
      node,
    }));
  });

const WRITTEN_MARKS = new Set(["bold", "strong", "italic", "em", "strike", "code", "link"]);
