import type { EditDocumentRequest } from "#protocol/api/document.ts";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { failure } from "../../core/failure.ts";
import { idOf } from "../content/body.ts";
import { documentFailure } from "../failures.ts";
import { keepUnwritten } from "./keepUnwritten.ts";

/**
 * A document as agents read and change it: in the Markdown that all programs write, so that they add to it what belongs
 * there.
 */
export const textForAgents = (document: DocumentNode): string => documentToMarkdown(document, WHOLE);
const WHOLE = { whole: true };

/** Changes the text as it is now. Where one of the edits finds no place, none is made. */
export function editText(now: DocumentNode, request: EditDocumentRequest): DocumentNode {
  const content = now.content ?? [];
  if ("append" in request) return { ...now, content: append(content, request) };
  let blocks = content.map(written);
  for (const edit of request.edits) blocks = replace(blocks, edit);
  return { ...now, content: blocks.map(({ node }) => node) };
}

interface WrittenBlock {
  node: DocumentNode;
  text: string;
}

const written = (node: DocumentNode): WrittenBlock => ({
  node,
  text: textForAgents({ type: "doc", content: [node] }),
});

const BETWEEN = "\n\n";

interface Edit {
  old_text: string;
  new_text: string;
  replace_all?: boolean | undefined;
}

function replace(blocks: readonly WrittenBlock[], edit: Edit): WrittenBlock[] {
  const places = placesOf(blocks);
  const text = places.map((place) => blocks[place.index]!.text).join(BETWEEN);
  const starts = findAll(text, edit.old_text);
  const values = { text: edit.old_text.slice(0, SHOWN), count: starts.length };
  if (starts.length === 0) throw documentFailure("TEXT_NOT_FOUND", { values });
  if (starts.length > 1 && !edit.replace_all) throw documentFailure("TEXT_AMBIGUOUS", { values });

  let changed = [...blocks];
  // from the end, so that the places before stay true; what lies in the same blocks is changed in one go
  for (const { first, last, hits } of regionsOf(places, starts, edit.old_text.length).toReversed()) {
    const [from, to] = [places[first]!.start, places[last]!.end];
    let next = text.slice(from, to);
    for (const hit of hits.toReversed())
      next = next.slice(0, hit - from) + edit.new_text + next.slice(hit - from + edit.old_text.length);
    const [start, end] = [places[first]!.index, places[last]!.index + 1];
    const before = changed.slice(start, end).filter((block) => block.text);
    const parsed = markdownToDocument(next).content ?? [];
    const after = keepUnwritten(
      before.map(({ node }) => node),
      parsed,
    );
    changed = [...changed.slice(0, start), ...after.map(written), ...changed.slice(end)];
  }
  return changed;
}

const SHOWN = 80;

function findAll(text: string, wanted: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) found.push(at);
  return found;
}

interface Place {
  index: number;
  start: number;
  end: number;
}

/** Where each block stands in the whole text. Empty lines of a document don't show in it. */
function placesOf(blocks: readonly WrittenBlock[]): Place[] {
  let start = 0;
  return blocks.flatMap(({ text }, index) => {
    if (!text) return [];
    const place = { index, start, end: start + text.length };
    start = place.end + BETWEEN.length;
    return [place];
  });
}

interface Region {
  /** The first of the region's places. */
  first: number;
  last: number;
  hits: number[];
}

/** The blocks that have to be read anew; a change between two of them concerns both. */
function regionsOf(places: readonly Place[], hits: readonly number[], length: number): Region[] {
  const regions: Region[] = [];
  let place = 0;
  for (const hit of hits) {
    while (place + 1 < places.length && places[place + 1]!.start <= hit) place += 1;
    const first = place;
    while (places[place]!.end < hit + length) place += 1;
    const last = regions.at(-1);
    if (last && first <= last.last) Object.assign(last, { last: place, hits: [...last.hits, hit] });
    else regions.push({ first, last: place, hits: [hit] });
  }
  return regions;
}

function append(
  content: readonly DocumentNode[],
  { append: text, after_block_id }: Extract<EditDocumentRequest, { append: string }>,
): DocumentNode[] {
  const added = markdownToDocument(text).content ?? [];
  const named = content.findIndex((block) => idOf(block) === after_block_id);
  if (after_block_id !== undefined && named < 0) throw failure("NOT_FOUND");
  // editors keep an empty line at the end
  const end = content.findLastIndex(({ type, content: words }) => type !== "paragraph" || words?.length) + 1;
  const place = after_block_id === undefined ? end : named + 1;
  return [...content.slice(0, place), ...added, ...content.slice(place)];
}
