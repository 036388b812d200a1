import { applyUpdate, decodeStateVector, Doc, encodeStateVector, type Item, Map as SharedMap } from "yjs";
import { readPage, slideDocument } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { type CopyContent, holdsUnsentEdits } from "#src/realtime/collabDocument.ts";

/** How much of everybody's edits a document holds, by client. */
type Known = ReadonlyMap<number, number>;

/** Where somebody has written, by the keys that lead there. */
interface Written {
  page: SlidePage;
  way: readonly string[];
}

/** Fields with what people have typed. */
export const TEXTS = new Set(["content", "text", "richText", "remark", "latex"]);

/**
 * Finds the pages on which this person wrote something while the server was away, in what somebody else has deleted
 * meanwhile.
 */
export function watchOfflineWords() {
  let known: Known | undefined;
  let written: Written[] = [];
  return {
    /** The connection is back; what others did meanwhile comes next. */
    beforeMerge(shared: Doc) {
      if (known) written.push(...unsentTexts(shared, known));
    },
    /** Called once both sides have everything; answers the pages that found no place. */
    afterMerge(shared: Doc): SlidePage[] {
      known = decodeStateVector(encodeStateVector(shared));
      const lost = pagesWithout(written, shared);
      written = [];
      return lost;
    },
  };
}

/** The same for what an earlier window has left on this computer. */
export const lostSince = (copy: CopyContent, shared: Doc): SlidePage[] =>
  pagesWithout(writtenIn(copy), shared);

function pagesWithout(written: readonly Written[], shared: Doc): SlidePage[] {
  const lost = written.filter(({ way }) => partAt(shared, way.slice(0, -1)) === undefined);
  return [...new Map(lost.map(({ page }) => [page.id, page])).values()];
}

function writtenIn(copy: CopyContent): Written[] {
  if (!holdsUnsentEdits(copy)) return [];
  const document = new Doc();
  for (const update of copy.updates) applyUpdate(document, update);
  return unsentTexts(document, copy.known.sv);
}

function unsentTexts(document: Doc, known: Known): Written[] {
  return [...slideDocument(document).pages].flatMap(([id, shared]) => {
    const found = [...textsBelow(shared, [id], known)];
    if (found.length === 0) return [];
    const page = readPage(id, shared);
    return found.map((way) => ({ page, way }));
  });
}

function* textsBelow(
  map: SharedMap<unknown>,
  way: readonly string[],
  known: Known,
): Generator<Written["way"]> {
  for (const [key, value] of map) {
    const item: Item = map._map.get(key)!;
    const isNew = item.id.clock + item.length > (known.get(item.id.client) ?? 0);
    if (value instanceof SharedMap) yield* textsBelow(value, [...way, key], known);
    else if (isNew && TEXTS.has(key) && typeof value === "string" && value.trim()) yield [...way, key];
  }
}

/** What lies in a deck where these keys lead, the page's id first. */
export const partAt = (document: Doc, way: readonly string[]): unknown =>
  way.reduce<unknown>(
    (part, key) => (part instanceof SharedMap ? part.get(key) : undefined),
    slideDocument(document).pages,
  );
