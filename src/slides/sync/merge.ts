import type { SlidePage } from "#protocol/slides/model.ts";
import { isSame } from "#protocol/slides/same.ts";
import { buildSlideSaveBaseline, type SlideSaveBaseline } from "#protocol/slides/saveDiff.ts";

interface Merged {
  pages: SlidePage[];
  /** Own pages whose place somebody else's work has taken. */
  left: SlidePage[];
}

/**
 * Puts together what two people have made of the same deck since `common`: a page goes to whoever has changed it, and to
 * the server where both have. Without `common` nobody knows who did.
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
    if (theirs[id] === before[id]) pageOf.set(id, page);
    else left.push(page);
  }
  for (const id of Object.keys(before))
    if (mine[id] === undefined && theirs[id] === before[id]) pageOf.delete(id);

  const [theirOrder, ownOrder] = [server.map(({ id }) => id), own.map(({ id }) => id)];
  const isOwnMove = common && isSame(theirOrder, common.pageOrder) && !isSame(ownOrder, common.pageOrder);
  const order = isOwnMove ? [...ownOrder] : [...theirOrder];
  // what the other order lacks stands behind the page that it followed
  for (const ids of [theirOrder, ownOrder])
    for (const [at, id] of ids.entries())
      if (pageOf.has(id) && !order.includes(id)) order.splice(order.indexOf(ids[at - 1] ?? "") + 1, 0, id);
  return { pages: order.flatMap((id) => pageOf.get(id) ?? []), left };
}

type Prints = Readonly<Record<string, string | undefined>>;

const fingerprintsOf = (pages: readonly SlidePage[]): Prints =>
  buildSlideSaveBaseline({ pages, theme: {} } as never).pageFingerprints;
