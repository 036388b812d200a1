import {
  type AbstractType,
  applyUpdate,
  compareIDs,
  createID,
  Doc,
  getItem,
  getState,
  type ID,
  isDeleted,
  Item,
  Map as SharedMap,
  parseUpdateMeta,
  type Transaction,
  type YEvent,
} from "yjs";
import { editSlideDocument, readPage, slideDocument } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { isRecord } from "#protocol/values.ts";
import type { CopyContent } from "#src/realtime/collabDocument.ts";
import { paragraphsOf, writtenCell } from "../elements/tables/structure.ts";
import { holdsWords, mergeHtml } from "../text/mergeWords.ts";
import { partAt, TEXTS } from "./offlineWords.ts";

/** Two texts in the same place, by people who didn't know of each other's. A document by itself keeps one of them. */
interface Meeting {
  map: SharedMap<unknown>;
  key: string;
  /** The keys that lead there, the page's id first. */
  way: readonly string[];
  kept: ID;
  dropped: ID;
  /** The one of both that has just come. */
  arrived: ID;
  /** What stood there before the other one, from the first text to the last. */
  before: readonly ID[];
  /** With which of these the one that has come began; null for none. */
  from: ID | null;
}

/** How often a text is joined within a moment: those of three people, joined by each window, may meet again without end. */
const MOST_JOINS = 20;
const MOMENT_MS = 10_000;

/** Marks in a document what is written here. */
export const JOINING = "joining";

/**
 * Puts words together that two people have written in the same text, one of them without a connection. The windows of both do
 * so, as the other may be closed by now, and come to the same text. `left` is what an earlier window has left on this
 * computer, whose words are this person's, too. Where no text comes of both, `keepLost` gets the pages as this person had
 * them. Answers how to end it.
 */
export function joinWords(
  shared: Doc,
  left: () => CopyContent | undefined,
  keepLost: (pages: readonly SlidePage[]) => void,
): () => void {
  // the text from which both began is deleted by then
  shared.gc = false;
  const { pages } = slideDocument(shared);
  const joins = new Map<string, number[]>();
  const isOften = ({ way }: Meeting) => {
    const [key, now] = [way.join("/"), Date.now()];
    const recent = (joins.get(key) ?? []).filter((time) => now - time < MOMENT_MS);
    joins.set(key, [...recent, now]);
    return recent.length >= MOST_JOINS;
  };
  const join = (events: readonly YEvent<AbstractType<unknown>>[], transaction: Transaction) => {
    if (transaction.local) return;
    const found = events.flatMap((event) => meetingsIn(event, transaction));
    if (found.length === 0) return;
    const copy = isCopy(transaction.origin) ? transaction.origin : left();
    const authors = new Set([shared.clientID, ...(copy ? authorsOf(copy) : [])]);
    const isOwn = ({ client }: ID) => authors.has(client);
    const met = found.filter(({ kept, dropped }) => isOwn(kept) || isOwn(dropped));
    if (met.length === 0) return;
    const textAt = readTexts([shared, ...(copy ? [documentOf(copy)] : [])]);
    const lost: Meeting[] = [];
    shared.transact(() => {
      for (const meeting of met) {
        const isJoined = !isOften(meeting) && write(meeting, textAt);
        if (!isJoined && isOwn(meeting.dropped)) lost.push(meeting);
      }
    }, JOINING);
    const byPage = Map.groupBy(lost, ({ way }) => way[0]!);
    if (byPage.size > 0) keepLost([...byPage].map(([id, texts]) => pageWith(shared, id, texts, textAt)));
  };
  pages.observeDeep(join);
  return () => pages.unobserveDeep(join);
}

// ---- Finding them

function meetingsIn({ target, path }: YEvent<AbstractType<unknown>>, transaction: Transaction): Meeting[] {
  if (!(target instanceof SharedMap)) return [];
  return [...(transaction.changed.get(target as never) ?? [])].flatMap((key) => {
    const found = key !== null && TEXTS.has(key) && meetingAt(target._map.get(key)!, transaction);
    return found ? [{ map: target, key, way: [...path.map(String), key], ...found }] : [];
  });
}

/** What stands in a field lies in a row with all that stood there, in the same order everywhere. */
function meetingAt(kept: Item, { beforeState, deleteSet, doc }: Transaction) {
  const isNew = ({ client, clock }: ID) => clock >= (beforeState.get(client) ?? 0);
  let dropped = kept.left;
  while (dropped && isNew(dropped.id) === isNew(kept.id)) dropped = dropped.left;
  if (!dropped || kept.deleted) return undefined;
  const [arrived, known] = isNew(kept.id) ? [kept, dropped] : [dropped, kept];
  // the field itself had been deleted here
  if (known.deleted && !isDeleted(deleteSet, known.id)) return undefined;
  let from = arrived.origin;
  while (from && isNew(from)) from = getItem(doc.store, from).origin;
  if (from && compareIDs(from, known.lastId)) return undefined;
  const before = idsUpTo(known.left).filter((id) => !isNew(id));
  return { kept: kept.lastId, dropped: dropped.lastId, arrived: arrived.lastId, before, from };
}

function idsUpTo(last: Item | null | undefined): ID[] {
  const ids: ID[] = [];
  for (let item = last; item; item = item.left)
    for (let at = item.length - 1; at >= 0; at--) ids.push(createID(item.id.client, item.id.clock + at));
  return ids.toReversed();
}

const isCopy = (origin: unknown): origin is CopyContent => isRecord(origin) && "updates" in origin;

/** Those whose edits in a copy the server lacks. */
const authorsOf = ({ updates, known: { sv } }: CopyContent): number[] =>
  updates
    .flatMap((update) => [...parseUpdateMeta(update).to])
    .filter(([client, clock]) => clock > (sv.get(client) ?? 0))
    .map(([client]) => client);

// ---- Writing

type TextAt = (id: ID) => string | undefined;

/** Answers whether a text came of both. */
function write({ map, key, kept, dropped, arrived, before, from }: Meeting, textAt: TextAt): boolean {
  const isPlain = key === "text" || key === "remark";
  const looks = key === "text" ? textsOf(idsUpTo(map._map.get("richText"))) : [];
  const htmlOf = (text: string) =>
    isPlain ? (looks.findLast((html) => writtenCell(EMPTY, html).text === text) ?? paragraphsOf(text)) : text;
  const begun = from ? before.findIndex((id) => compareIDs(id, from)) + 1 : 0;
  // of a text that nobody has any more, an earlier one will do
  const common = from ? textsOf(before.slice(0, begun)).at(-1) : "";
  const [theirs, own, other] = [kept, dropped, arrived].map((id) => textAt(id));
  if (key === "latex" || [common, theirs, own].includes(undefined)) return false;

  // whoever wrote the other text may know some of what has stood here since
  const since = textsOf(before.slice(begun));
  const isKnown = (text: string) => holdsWords(htmlOf(common!), htmlOf(other!), htmlOf(text));
  let [known, unknown] = [0, since.length];
  while (known < unknown) {
    const middle = Math.floor((known + unknown) / 2);
    if (isKnown(since[middle]!)) known = middle + 1;
    else unknown = middle;
  }
  const html = mergeHtml(htmlOf(since[known - 1] ?? common!), htmlOf(theirs!), htmlOf(own!));
  const { text, richText } = writtenCell(EMPTY, html);
  put(map, key, isPlain ? text : html);
  if (key === "text") put(map, "richText", richText);
  return true;

  function textsOf(ids: readonly ID[]): string[] {
    return ids.map(textAt).filter((each) => each !== undefined);
  }
}

const EMPTY = { id: "", text: "" };

/** Writes only what doesn’t stand there yet: the other window joins the same texts, and each would answer the other for ever. */
function put(map: SharedMap<unknown>, key: string, text: string | undefined): void {
  if (text === undefined) map.delete(key);
  else if (map.get(key) !== text) map.set(key, text);
}

function documentOf({ updates }: CopyContent): Doc {
  const document = new Doc({ gc: false });
  for (const update of updates) applyUpdate(document, update);
  return document;
}

/** Reads what somebody has written where it still stands, in one document or another. */
const readTexts =
  (documents: readonly Doc[]): TextAt =>
  (id) => {
    for (const { store } of documents) {
      const item: unknown = id.clock < getState(store, id.client) && getItem(store, id);
      const value: unknown = item instanceof Item && item.content.getContent()[id.clock - item.id.clock];
      if (typeof value === "string") return value;
    }
    return undefined;
  };

/** A page as it was when these texts stood there. */
function pageWith(shared: Doc, id: string, texts: readonly Meeting[], textAt: TextAt): SlidePage {
  const copy = new Doc();
  editSlideDocument(copy).addPage(readPage(id, slideDocument(shared).pages.get(id)!), null);
  for (const { way, dropped } of texts) {
    const parent = partAt(copy, way.slice(0, -1));
    if (parent instanceof SharedMap) parent.set(way.at(-1)!, textAt(dropped));
  }
  return readPage(id, slideDocument(copy).pages.get(id)!);
}
