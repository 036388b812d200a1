/** A long list that the server gives page by page. The window holds only what lies near the part in sight. */
export interface Pages<Item> {
  subscribe(listener: () => void): () => void;
  /** The list as it is now: another object whenever something in it has changed. */
  list(): PagedList<Item>;
  /** Asks for what is missing between these two places, then between others that matter less. */
  see(first: number, last: number, ...others: (readonly [first: number, last: number])[]): void;
  /** Something has changed at the server. What is shown stays until the answer has come. */
  readAgain(): void;
  /** Everything from one place to another, also what isn't in sight. */
  read(first: number, last: number): Promise<Item[]>;
  /** Changes items at once, before the server knows of it. Must answer the same item where nothing changes. */
  change(update: (item: Item) => Item): void;
}

interface PagedList<Item> {
  /** How many items there are; unknown until the first page has come. */
  total: number | undefined;
  /** Why the last page didn't come. */
  error: unknown;
  /** The item in this place; nothing while it is on its way. */
  itemAt(place: number): Item | undefined;
}

interface PagesOptions<Item> {
  /** The first page is 1. */
  load(page: number): Promise<{ items: readonly Item[]; total: number }>;
  pageSize?: number;
  keptPages?: number;
  /** Whoever scrolls fast passes by many pages: what is asked next is what they see by then. */
  atOnce?: number;
  /** What the window holds no longer, or holds anew. */
  onDrop?(items: readonly Item[]): void;
}

export function createPages<Item>({
  load,
  pageSize = 100,
  keptPages = 40,
  atOnce = 2,
  onDrop,
}: PagesOptions<Item>): Pages<Item> {
  const listeners = new Set<() => void>();
  /** The loaded pages by their numbers from 0, the one that was seen last at the end. */
  const pages = new Map<number, readonly Item[]>();
  /** Pages that the server would answer in the same way still. */
  const fresh = new Set<number>();
  const failed = new Set<number>();
  const asked = new Set<number>();
  let sight: readonly number[] = [0];
  /** How often everything had to be read again. */
  let round = 0;

  const itemAt = (place: number) => pages.get(Math.floor(place / pageSize))?.[place % pageSize];
  let list: PagedList<Item> = { total: undefined, error: undefined, itemAt };
  const tell = (changes: Partial<PagedList<Item>> = {}) => {
    list = { ...list, ...changes, itemAt: (place) => itemAt(place) };
    for (const listener of listeners) listener();
  };

  const isThere = (page: number) => page === 0 || page * pageSize < (list.total ?? 0);
  const isWanted = (page: number) =>
    isThere(page) && !fresh.has(page) && !failed.has(page) && !asked.has(page);

  function askForSight(): void {
    for (const page of sight) if (asked.size < atOnce && isWanted(page)) void ask(page);
  }

  async function ask(page: number): Promise<void> {
    const ownRound = round;
    asked.add(page);
    try {
      const { items, total } = await load(page + 1);
      drop(page);
      pages.set(page, items);
      if (ownRound === round) fresh.add(page);
      dropOldest();
      asked.delete(page);
      tell({ total, error: undefined });
    } catch (error) {
      failed.add(page);
      asked.delete(page);
      tell({ error });
    }
    askForSight();
  }

  function dropOldest(): void {
    for (const page of pages.keys()) {
      if (pages.size <= keptPages) return;
      drop(page);
      fresh.delete(page);
    }
  }

  function drop(page: number): void {
    const items = pages.get(page);
    pages.delete(page);
    if (items) onDrop?.(items);
  }

  return {
    subscribe(listener) {
      listeners.add(listener);
      askForSight();
      return () => listeners.delete(listener);
    },
    list: () => list,
    see(first, last, ...others) {
      const pagesBetween = ([start, end]: readonly [number, number]) => {
        const from = Math.floor(Math.max(start, 0) / pageSize);
        const count = Math.floor(Math.max(end, start, 0) / pageSize) - from + 1;
        return Array.from({ length: count }, (_, index) => from + index);
      };
      sight = [...new Set([[first, last] as const, ...others].flatMap(pagesBetween))];
      for (const page of sight) {
        const items = pages.get(page);
        if (!items) continue;
        pages.delete(page);
        pages.set(page, items);
      }
      askForSight();
    },
    readAgain() {
      round++;
      fresh.clear();
      failed.clear();
      askForSight();
    },
    async read(first, last) {
      const items = new Array<Item>();
      for (let page = Math.floor(first / pageSize); page * pageSize <= last; page++) {
        const known = fresh.has(page) ? pages.get(page) : undefined;
        const found = known ?? (await load(page + 1)).items;
        if (found.length === 0) break;
        items.push(...found.slice(Math.max(0, first - page * pageSize), last + 1 - page * pageSize));
      }
      return items;
    },
    change(update) {
      let isChanged = false;
      for (const [page, items] of pages) {
        const next = items.map(update);
        if (next.every((item, index) => item === items[index])) continue;
        pages.set(page, next);
        isChanged = true;
      }
      if (isChanged) tell();
    },
  };
}
