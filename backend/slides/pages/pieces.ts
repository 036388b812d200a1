import type { Doc } from "yjs";
import { readPage, readPageOrder, slideDocument } from "#protocol/slides/document.ts";
import type { SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { isRecord } from "#protocol/values.ts";
import type { AgentStep, PieceBack } from "../../versions/agentSteps.ts";
import type { DeckChange } from "./writePages.ts";

/** A deck in pieces: each element, each page without its elements, and the order of the pages. */
interface Piece {
  piece: string;
  text: string;
  /** The piece behind which this one stands, of the same kind. */
  behind: string | null;
}

const ORDER = "order";
const pagePiece = (pageId: string) => JSON.stringify([pageId]);
const elementPiece = (pageId: string, elementId: string) => JSON.stringify([pageId, elementId]);

export function piecesOf(
  pages: readonly SlidePage[],
  order: readonly string[] = pages.map(({ id }) => id),
): Piece[] {
  return [
    { piece: ORDER, text: JSON.stringify(order), behind: null },
    ...pages.flatMap(({ elements, ...fields }): Piece[] => {
      const before = order[order.indexOf(fields.id) - 1];
      return [
        { piece: pagePiece(fields.id), text: canonical(fields), behind: before ? pagePiece(before) : null },
        ...elements.map((element, place) => ({
          piece: elementPiece(fields.id, element.id),
          text: canonical(element),
          behind: place > 0 ? elementPiece(fields.id, elements[place - 1]!.id) : null,
        })),
      ];
    }),
  ];
}

/** What `work` does to these pages of the document, piece by piece. */
export function stepsOf(document: Doc, pageIds: Iterable<string>, work: () => void): AgentStep[] {
  const touched = new Set(pageIds);
  const read = () => {
    const order = readPageOrder(document);
    const { pages } = slideDocument(document);
    const there = order.filter((id) => touched.has(id)).map((id) => readPage(id, pages.get(id)!));
    return new Map(piecesOf(there, order).map((each) => [each.piece, each]));
  };
  const before = read();
  work();
  const after = read();
  return [...new Set([...before.keys(), ...after.keys()])].flatMap((piece) => {
    const [was, is] = [before.get(piece), after.get(piece)];
    if (was?.text === is?.text) return [];
    // in an empty deck there is nothing to put in order
    const isFirst = piece === ORDER && was?.text === "[]";
    return [
      {
        piece,
        before: isFirst ? null : (was?.text ?? null),
        after: is?.text ?? null,
        behind: (was ?? is)!.behind,
      },
    ];
  });
}

/**
 * Takes an agent's changes of a deck back, but only pieces that are still as the agent left them. A page on which
 * others have put something stays, with that.
 */
export function putBack(now: readonly SlidePage[], pieces: readonly PieceBack[]): DeckChange {
  const texts = new Map(piecesOf(now).map(({ piece, text }) => [piece, text]));
  const going = pieces.filter(({ piece, from }) => (texts.get(piece) ?? null) === from);
  const pages = new Map(now.map((page) => [page.id, page]));
  const order = now.map(({ id }) => id);

  const emptied = new Set<string>();
  for (const { piece, to, behind } of going) {
    if (piece === ORDER) continue;
    const [pageId, elementId] = JSON.parse(piece) as [string, string?];
    if (elementId !== undefined) continue;
    if (to === null) emptied.add(pageId);
    else {
      const elements = pages.get(pageId)?.elements ?? [];
      if (!pages.has(pageId)) order.splice(placeBehind(order, behind, 0), 0, pageId);
      pages.set(pageId, { ...(JSON.parse(to) as Omit<SlidePage, "elements">), elements });
    }
  }
  for (const { piece, to, behind } of going) {
    if (piece === ORDER) continue;
    const [pageId, elementId] = JSON.parse(piece) as [string, string?];
    const page = pages.get(pageId);
    if (!page || elementId === undefined) continue;
    const elements = [...page.elements];
    const at = elements.findIndex(({ id }) => id === elementId);
    const back = to === null ? [] : [JSON.parse(to) as SlideElement];
    if (at >= 0) elements.splice(at, 1, ...back);
    else {
      const ids = elements.map(({ id }) => id);
      elements.splice(placeBehind(ids, behind, 1), 0, ...back);
    }
    pages.set(pageId, { ...page, elements });
  }

  const deleted = [...emptied].filter((id) => pages.get(id)?.elements.length === 0);
  // nobody can open a deck without a page
  if (deleted.length === pages.size) deleted.pop();
  for (const id of deleted) pages.delete(id);
  const known = new Map(now.map((page) => [page.id, page]));
  const former = going.find(({ piece, to }) => piece === ORDER && to !== null)?.to;
  const wanted = former ? (JSON.parse(former) as string[]) : order;
  return {
    changed: [...pages.values()].filter((page) => page !== known.get(page.id)),
    deleted,
    order: [...new Set([...wanted, ...order])].filter((id) => pages.has(id)),
  };
}

/** Places a piece behind another one. That may have gone: then it comes last. */
function placeBehind(ids: readonly string[], behind: string | null, part: 0 | 1): number {
  if (behind === null) return 0;
  const at = ids.indexOf((JSON.parse(behind) as string[])[part]!);
  return at < 0 ? ids.length : at + 1;
}

/** A thing as text: the same for the same thing, however it was written. */
const canonical = (thing: object): string =>
  JSON.stringify(thing, (_, value: unknown) =>
    isRecord(value)
      ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
      : value,
  );
