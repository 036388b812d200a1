import {
  type AbstractType,
  applyUpdate,
  compareIDs,
  decodeStateVector,
  Doc,
  encodeStateVector,
  type Item,
  Map as SharedMap,
  type Transaction,
  type YEvent,
} from "yjs";
import { editSlideDocument, readPage, slideDocument } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { type CopyContent, holdsUnsentEdits } from "#src/realtime/collabDocument.ts";

/** How much of everybody's edits a document holds, by client. */
type Known = ReadonlyMap<number, number>;

/** A text of a page, by the way that leads to it. */
interface Written {
  page: SlidePage;
  way: readonly string[];
  text: string;
}

/** Fields with what people have typed. */
const TEXTS = new Set(["content", "text", "richText", "remark", "latex"]);

/**
 * Finds the pages on which this person wrote something while the server was away, where somebody else's words stand by now,
 * or nothing any more.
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

/**
 * Tells the pages as they were when words that this window had brought to the server give way to those of somebody who
 * didn't know them, since they were away. Answers how to end it.
 */
export function watchReplacedWords(shared: Doc, tell: (pages: readonly SlidePage[]) => void): () => void {
  const { pages } = slideDocument(shared);
  // at the end of the transaction the words themselves are gone
  const look = (events: readonly YEvent<AbstractType<unknown>>[], transaction: Transaction) => {
    if (transaction.local) return;
    const replaced = events.flatMap(({ target, path, keys }) =>
      [...keys].flatMap(([key, { oldValue }]) => {
        const isText = TEXTS.has(key) && typeof oldValue === "string" && oldValue.trim();
        const isOwn = isText && givesWay(target._map.get(key)!, transaction, shared.clientID);
        return isOwn ? [{ way: [...path.map(String), key], text: oldValue as string }] : [];
      }),
    );
    const byPage = Map.groupBy(replaced, ({ way }) => way[0]!);
    if (byPage.size > 0) tell([...byPage].map(([id, texts]) => pageWith(shared, id, texts)));
  };
  pages.observeDeep(look);
  return () => pages.unobserveDeep(look);
}

/** Whether what stands there now was written beside the words of this client, and not after them. */
function givesWay(now: Item, { beforeState }: Transaction, client: number): boolean {
  const isNew = ({ id }: Item) => id.clock >= (beforeState.get(id.client) ?? 0);
  let first = now;
  while (first.left && isNew(first) && isNew(first.left)) first = first.left;
  const before = first.left;
  return isNew(first) && before?.id.client === client && !compareIDs(first.origin, before.lastId);
}

function pageWith(shared: Doc, id: string, texts: readonly Pick<Written, "way" | "text">[]): SlidePage {
  const copy = new Doc();
  editSlideDocument(copy).addPage(readPage(id, slideDocument(shared).pages.get(id)!), null);
  for (const { way, text } of texts) {
    const parent = partAt(copy, way.slice(0, -1));
    if (parent instanceof SharedMap) parent.set(way.at(-1)!, text);
  }
  return readPage(id, slideDocument(copy).pages.get(id)!);
}

function pagesWithout(written: readonly Written[], shared: Doc): SlidePage[] {
  const lost = written.filter(({ way, text }) => partAt(shared, way) !== text);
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
    return found.map((text) => ({ page, ...text }));
  });
}

function* textsBelow(
  map: SharedMap<unknown>,
  way: readonly string[],
  known: Known,
): Generator<Omit<Written, "page">> {
  for (const [key, value] of map) {
    const item: Item = map._map.get(key)!;
    const isNew = item.id.clock + item.length > (known.get(item.id.client) ?? 0);
    if (value instanceof SharedMap) yield* textsBelow(value, [...way, key], known);
    else if (isNew && TEXTS.has(key) && typeof value === "string" && value.trim())
      yield { way: [...way, key], text: value };
  }
}

const partAt = (document: Doc, way: readonly string[]): unknown =>
  way.reduce<unknown>(
    (part, key) => (part instanceof SharedMap ? part.get(key) : undefined),
    slideDocument(document).pages,
  );
