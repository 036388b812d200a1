import type { SlidePage } from "#protocol/slides/model.ts";
import { isSame } from "#protocol/slides/same.ts";
import { buildSlideSaveBaseline, type SlideSaveBaseline } from "#protocol/slides/saveDiff.ts";

interface Merged {
  pages: SlidePage[];
  /** Own pages whose place somebody else's work has taken. */
  left: SlidePage[];
}

/**
 * Puts together what two people have made of the same deck since `common`: what one of them has changed is as they want it,
 * and as on the server where both have. Without `common` nobody knows who did.
 */
export function mergePages(
  server: readonly SlidePage[],
  own: readonly SlidePage[],
  common: SlideSaveBaseline | null,
): Merged {
  const [theirs, mine] = [fingerprintsOf(server), fingerprintsOf(own)];
  const before: Prints = common?.pageFingerprints ?? {};
  const pageOf = new Map(server.map((page) => [page.id, page]));
  const left: SlidePage[] = [];
  for (const page of own) {
    const { id } = page;
    if (mine[id] === before[id] || mine[id] === theirs[id]) continue;
    const [common, other] = [before[id], pageOf.get(id)];
    if (theirs[id] === common) pageOf.set(id, page);
    else {
      const merged = common && other && mergePage(JSON.parse(common) as SlidePage, other, page);
      if (merged) pageOf.set(id, merged.page);
      if (!merged || merged.isLost) left.push(page);
    }
  }
  for (const id of Object.keys(before))
    if (mine[id] === undefined && theirs[id] === before[id]) pageOf.delete(id);

  const idsOf = (pages: readonly SlidePage[]) => pages.map(({ id }) => id);
  return { pages: inOrder(pageOf, idsOf(server), idsOf(own), common?.pageOrder), left };
}

/** The order of parts after a merge: whoever has moved something decides, and the server where both have. */
function inOrder<Part>(
  partOf: ReadonlyMap<string, Part>,
  theirs: readonly string[],
  own: readonly string[],
  before: readonly string[] | undefined,
): Part[] {
  const isOwnMove = before && isSame(theirs, before) && !isSame(own, before);
  const order = isOwnMove ? [...own] : [...theirs];
  // what the other order lacks stands behind what it followed
  for (const ids of [theirs, own])
    for (const [at, id] of ids.entries())
      if (partOf.has(id) && !order.includes(id)) order.splice(order.indexOf(ids[at - 1] ?? "") + 1, 0, id);
  return order.flatMap((id) => partOf.get(id) ?? []);
}

// ---- Within a page

interface MergedPage {
  page: SlidePage;
  /** Whether something of one's own had to give way. */
  isLost: boolean;
}

function mergePage(common: SlidePage, theirs: SlidePage, own: SlidePage): MergedPage {
  let isLost = false;
  const merge = <Part extends object>(before: Part, other: Part, mine: Part): Part => {
    const fields = [other, mine].flatMap((part) => Object.keys(part)) as (keyof Part)[];
    const merged = [...new Set(fields)].map((name) => {
      const isOwn = !isSame(mine[name], before[name]);
      const isFree = isSame(other[name], before[name]) || isSame(other[name], mine[name]);
      isLost ||= isOwn && !isFree;
      return [name, isOwn && isFree ? mine[name] : other[name]] as const;
    });
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Part;
  };
  const mapOf = (page: SlidePage) => new Map(page.elements.map((element) => [element.id, element]));
  const [before, mine, merged] = [mapOf(common), mapOf(own), mapOf(theirs)];
  for (const [id, element] of merged) {
    const [old, changed] = [before.get(id), mine.get(id)];
    if (changed) merged.set(id, merge(old ?? element, element, changed));
    else if (old && isSame(old, element)) merged.delete(id);
  }
  for (const [id, element] of mine) {
    const old = before.get(id);
    if (!old) merged.set(id, merged.get(id) ?? element);
    // others have deleted it
    else if (!merged.has(id)) isLost ||= !isSame(old, element);
  }
  const idsOf = (page: SlidePage) => page.elements.map(({ id }) => id);
  const elements = inOrder(merged, idsOf(theirs), idsOf(own), idsOf(common));
  const fields = merge<SlidePage>({ ...common, elements }, { ...theirs, elements }, { ...own, elements });
  return { page: fields, isLost };
}

type Prints = Readonly<Record<string, string | undefined>>;

const fingerprintsOf = (pages: readonly SlidePage[]): Prints =>
  buildSlideSaveBaseline({ pages, theme: {} } as never).pageFingerprints;
