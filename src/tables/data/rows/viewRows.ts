import type {
  CalendarOccurrence,
  GroupTree,
  TreePlace,
  ViewRecordsQuery,
  ViewRecordsResponse,
} from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, TableRecord } from "#protocol/tables/model.ts";
import { createPages, type Pages } from "#src/services/pages.ts";
import { isSilence, type Placement } from "../session/outbox.ts";
import type { RecordHold, Records } from "../session/recordCache.ts";
import type { GroupNodes, SurfaceState, TreeData, TreeRow, ViewRows } from "../types.ts";
import { foldedPlaces, type GroupPlace, groupRows, numberInGroup, placeGroups } from "./groups.ts";
import { createHolds } from "./holds.ts";
import { type InsertedRows, layRows, type RowLayout } from "./layout.ts";

/** The rows of a view that the server evaluates, page by page. */
export interface ServerRows extends ViewRows {
  /** Reads again, as the query or what shows of it may be another one now. */
  refresh(): void;
  /** Reads everything anew, as something else answers now. What shows stays until it has. */
  startOver(): void;
  /** Records came, went or stand elsewhere. What shows stays until the answer has come. */
  readAgain(): void;
  /** Reads again, as records were made, moved or removed here. */
  placed(): void;
  /** The version of the table when the rows were read. */
  readonly version: number;
  end(): void;
}

export interface RowsQuery {
  viewId: string;
  query: ViewRecordsQuery;
  /** What else changes the answer, such as the saved rules of the view. */
  key: string;
}

interface ServerRowsOptions {
  page(viewId: string, query: ViewRecordsQuery): Promise<ViewRecordsResponse>;
  /** What the view asks for; null until the view is known. */
  query(): RowsQuery | null;
  records: Records;
  placements(): readonly Placement[];
  shown(): Pick<SurfaceState, "folded" | "openRows">;
  /** Shows groups and rows that were hidden. */
  open(folded: readonly string[], openRows: ReadonlySet<string>): void;
  onStatus(status: SurfaceState["status"]): void;
  onRead(): void;
}

/** A record in its place, with those that hang below it. */
interface Item {
  id: string;
  place: number;
  below: readonly string[];
}

interface Reading extends RowsQuery {
  pages: Pages<Item>;
  hold: RecordHold;
  items: Map<string, Item>;
  /** Records that were asked for all at once, by their places: they are the same until rows are read again. */
  asked: Map<number, string>;
  /** Roots with others below them, also when their page has gone: else the rows behind them would jump. */
  trees: Map<number, Item>;
  treePlaces: Map<string, TreePlace & { root: number }>;
  groups: { tree: GroupTree; places: GroupPlace[] } | null;
  isTree: boolean;
  /** How many records match, wherever they hang. */
  matching: number;
  version: number;
  /** Records made here that the server counts among the last ones, but whose page hasn't come. */
  unread: readonly string[];
  end(): void;
}

const PAGE = 100;
const KEPT_PAGES = 100;
const PAGES_AT_ONCE = 3;
/** How long the view rests before rows are read: whoever drags the scroll bar passes by thousands of them. */
const REST_MS = 60;
const READ_AGAIN_MS = 500;
/** How long to wait for the next try when a page found no answer. */
const RETRY_MS = 5_000;

export function createServerRows(options: ServerRowsOptions): ServerRows {
  const { records, placements, shown } = options;
  const listeners = new Set<() => void>();
  let current: Reading | undefined;
  /** The next reading, which takes its place with the first answer. */
  let next: Reading | undefined;
  let layout: RowLayout | undefined;
  let groups: GroupNodes | null | undefined;
  let wanted: readonly [number, number] = [0, 0];
  let rest: ReturnType<typeof setTimeout> | undefined;
  let lastRead = -Infinity;
  let again: ReturnType<typeof setTimeout> | undefined;
  let isDue = false;
  let isTelling = false;
  const holds = createHolds(() => isDue && readAgain());

  /** Tells once that rows have changed, as many pages and changes arrive in one turn. */
  function changed(): void {
    layout = undefined;
    groups = undefined;
    if (isTelling) return;
    isTelling = true;
    queueMicrotask(() => {
      isTelling = false;
      for (const listener of listeners) listener();
    });
  }

  function read(asked: RowsQuery): Reading {
    const hold = records.hold();
    const unread = current?.unread ?? [];
    hold.add(unread);
    const items = new Map<string, Item>();
    const load = async (page: number) => {
      const answer = await options.page(asked.viewId, { ...asked.query, page, page_size: PAGE });
      return take(reading, answer, (page - 1) * PAGE);
    };
    const pages = createPages<Item>({
      load,
      pageSize: PAGE,
      keptPages: KEPT_PAGES,
      atOnce: PAGES_AT_ONCE,
      onDrop(dropped) {
        for (const item of dropped) {
          hold.drop([item.id, ...item.below]);
          if (items.get(item.id) === item) items.delete(item.id);
        }
      },
    });
    const reading: Reading = {
      ...asked,
      pages,
      hold,
      items,
      asked: new Map(),
      trees: new Map(),
      treePlaces: new Map(),
      groups: null,
      isTree: false,
      matching: 0,
      version: 0,
      unread,
      end() {
        stop();
        hold.end();
      },
    };
    const stop = pages.subscribe(() => heard(reading));
    return reading;
  }

  function take(reading: Reading, answer: ViewRecordsResponse, first: number) {
    const found = answer.records.map(recordOf);
    const tree = answer.metadata?.sub_records;
    const items: Item[] = [];
    for (const { id } of found) {
      const place = tree?.tree_data[id];
      if (place && place.depth > 0 && items.length > 0) (items.at(-1)!.below as string[]).push(id);
      else items.push({ id, place: first + items.length, below: [] });
      if (place) reading.treePlaces.set(id, { ...place, root: first + items.length - 1 });
    }
    reading.hold.add(found.map(({ id }) => id));
    records.take(found);
    for (const item of items) {
      reading.items.set(item.id, item);
      if (item.below.length > 0) reading.trees.set(item.place, item);
      else reading.trees.delete(item.place);
    }
    reading.isTree = tree !== undefined;
    reading.matching = answer.matched_total ?? answer.total;
    const total = tree?.root_count ?? reading.matching;
    // there are fewer now: what hung below the last ones hangs elsewhere
    for (const place of reading.trees.keys()) if (place >= total) reading.trees.delete(place);
    const grouping = answer.metadata?.groups;
    reading.groups =
      grouping && !Array.isArray(grouping) && grouping.fields.length > 0
        ? { tree: grouping, places: placeGroups(grouping) }
        : null;
    reading.version = Math.max(reading.version, answer.latest_version);
    return { items, total };
  }

  function heard(reading: Reading): void {
    const { total, error } = reading.pages.list();
    if (reading === next && total !== undefined) {
      current?.end();
      current = next;
      next = undefined;
      // its first page may not be the one in sight
      ask();
    }
    if (isSilence(error)) readAgain(RETRY_MS);
    if (reading !== current) {
      if (error && reading === next) options.onStatus("failed");
      return;
    }
    options.onStatus(total === undefined ? (error ? "failed" : "loading") : "ready");
    awaitMade(reading, total ?? 0);
    options.onRead();
    changed();
    const { count } = lay();
    if (count === 0 || wanted[0] < count) return;
    // the rows in sight have gone: those that end the view now are
    wanted = [Math.max(0, count - 1 - (wanted[1] - wanted[0])), count - 1];
    ask();
  }

  /**
   * Has a new row below all others wait for its page: whoever adds it writes into it at once, whichever page comes
   * first.
   */
  function awaitMade(reading: Reading, total: number): void {
    const isNew = ({ kind, place, version }: Placement) =>
      kind === "create" && !place && version !== null && version <= reading.version;
    const made = placements()
      .filter(isNew)
      .flatMap(({ ids }) => ids);
    const hasLastPage = total === 0 || reading.pages.list().itemAt(total - 1) !== undefined;
    const before = reading.unread;
    const known = hasLastPage ? [] : [...new Set([...before, ...made])];
    reading.unread = known.filter((id) => !reading.items.has(id));
    reading.hold.add(reading.unread.filter((id) => !before.includes(id)));
    reading.hold.drop(before.filter((id) => !reading.unread.includes(id)));
  }

  function lay(): RowLayout {
    if (layout) return layout;
    const total = current?.pages.list().total ?? 0;
    const { folded, openRows } = shown();
    const hidden = current?.groups ? foldedPlaces(current.groups.places, new Set(folded)) : [];
    const isFolded = (place: number) => hidden.some(([from, to]) => place >= from && place < to);
    const inserted: InsertedRows[] = [];
    for (const item of current?.trees.values() ?? []) {
      const ids = openBelow(item, openRows);
      if (ids.length > 0 && !isFolded(item.place)) inserted.push({ place: item.place + 1, isEnd: true, ids });
    }
    const moved = current ? placeChanges(current, total, isFolded) : { hidden: [], inserted: [] };
    layout = layRows({
      places: total,
      hidden: [...hidden, ...moved.hidden],
      inserted: [...inserted, ...moved.inserted],
    });
    return layout;
  }

  function openBelow(item: Item, openRows: ReadonlySet<string>): string[] {
    if (!openRows.has(item.id)) return [];
    let closed = Infinity;
    return item.below.filter((id) => {
      const depth = current!.treePlaces.get(id)?.depth ?? 1;
      if (depth > closed) return false;
      closed = openRows.has(id) ? Infinity : depth;
      return true;
    });
  }

  /** What this window has changed and the rows that were read don't know. */
  const changesSince = ({ version: known }: Reading): Placement[] =>
    placements().filter(({ version }) => version === null || version > known);

  function countMatching(reading: Reading): number {
    const sizeOf = (wanted: Placement["kind"]) =>
      changesSince(reading).reduce((sum, { kind, ids }) => sum + (kind === wanted ? ids.length : 0), 0);
    return reading.matching + sizeOf("create") - sizeOf("remove");
  }

  /** Places records where these changes have put them. */
  function placeChanges(reading: Reading, total: number, isFolded: (place: number) => boolean) {
    const hidden: (readonly [number, number])[] = [];
    const inserted: { place: number; isEnd: boolean; ids: string[] }[] = [];
    if (reading.unread.length > 0) {
      hidden.push([Math.max(0, total - reading.unread.length), total]);
      inserted.push({ place: total, isEnd: true, ids: [...reading.unread] });
    }
    let unseen = 0;
    for (const { kind, ids, place } of changesSince(reading)) {
      for (const id of kind === "create" ? [] : ids) {
        const item = reading.items.get(id);
        if (item) hidden.push([item.place, item.place + 1]);
        else if (kind === "remove" && !dropInserted(id)) unseen++;
      }
      if (kind === "remove") continue;
      const news = kind === "create" ? ids.filter((id) => !reading.items.has(id)) : ids;
      if (news.length > 0) insert([...news], place);
    }
    // those that were never read stand somewhere: the last rows go in their place
    if (unseen > 0 && !isNarrowed(reading)) hidden.push([Math.max(0, total - unseen), total]);
    return { hidden, inserted };

    function dropInserted(id: string): boolean {
      for (const rows of inserted) {
        const index = rows.ids.indexOf(id);
        if (index < 0) continue;
        rows.ids.splice(index, 1);
        return true;
      }
      return false;
    }

    function insert(ids: string[], place: Placement["place"]): void {
      const isAfter = place?.position !== "before";
      if (place?.anchorId) {
        const item = reading.items.get(place.anchorId);
        if (item) {
          inserted.push({ place: item.place + (isAfter ? 1 : 0), isEnd: isAfter, ids });
          return;
        }
        for (const rows of inserted) {
          const index = rows.ids.indexOf(place.anchorId);
          if (index < 0) continue;
          rows.ids.splice(index + (isAfter ? 1 : 0), 0, ...ids);
          return;
        }
      }
      const group = reading.groups && groupOf(reading.groups, place?.groupValues);
      const end = group ? group.place + group.count : total;
      // it belongs to what ends there
      if (!isFolded(end - 1)) inserted.push({ place: end, isEnd: true, ids });
    }
  }

  /** Asks for what the wanted rows lack. */
  function ask(): void {
    clearTimeout(rest);
    rest = undefined;
    const parts = lay()
      .between(...wanted)
      .flatMap((part) => ("from" in part ? [[part.from, part.to - 1] as const] : []));
    const [first = [0, 0] as const, ...others] = parts;
    const last = parts.at(-1) ?? first;
    // the next ones each way, so that nobody who scrolls slowly sees them come
    const around = [
      [last[1] + 1, last[1] + PAGE] as const,
      [first[0] - PAGE, Math.max(0, first[0] - 1)] as const,
    ];
    const total = current?.pages.list().total ?? 0;
    const near = around.filter(([from, to]) => to >= 0 && from < total);
    current?.pages.see(first[0], first[1], ...others, ...near);
    if (!current) next?.pages.see(wanted[0], wanted[1]);
  }

  function readAgain(after = 0): void {
    isDue = true;
    if (holds.isHeld() || again !== undefined) return;
    const wait = Math.max(after, lastRead + READ_AGAIN_MS - performance.now());
    again = setTimeout(() => {
      again = undefined;
      if (holds.isHeld()) return;
      isDue = false;
      lastRead = performance.now();
      const reading = next ?? current;
      reading?.asked.clear();
      reading?.pages.readAgain();
    }, wait);
  }

  const rows: ServerRows = {
    get count() {
      return lay().count;
    },
    get isAnswered() {
      return current !== undefined && next === undefined;
    },
    get groups() {
      if (!current?.groups) return null;
      const { tree, places } = current.groups;
      const { rowsBefore } = lay();
      return (groups ??= groupRows(tree.fields, places, new Set(shown().folded), rowsBefore));
    },
    get tree(): TreeData | null {
      const reading = current;
      if (!reading?.isTree) return null;
      return { recordCount: countMatching(reading), placeOf: (id) => treeRow(reading, id) };
    },
    get version() {
      return current?.version ?? 0;
    },
    idAt(row) {
      const found = lay().at(row);
      if (!found) return undefined;
      return "id" in found ? found.id : current?.pages.list().itemAt(found.place)?.id;
    },
    indexOf(id) {
      const place = lay();
      const item = current?.items.get(id);
      return place.extra.get(id) ?? (item && place.rowOf(item.place));
    },
    want(from, to) {
      const [before] = wanted;
      const isJump = Math.abs(from - before) > 2 * (to - from + 1);
      wanted = [Math.max(0, from), Math.max(0, to)];
      if (!isJump && rest === undefined) return ask();
      clearTimeout(rest);
      rest = setTimeout(ask, REST_MS);
    },
    async find(id) {
      await newest();
      const known = rows.indexOf(id);
      if (known !== undefined || !current) return known ?? null;
      const reading = current;
      if (!reading.items.has(id) && !reading.treePlaces.has(id)) {
        const { viewId, query } = reading;
        const answer = await options.page(viewId, { ...query, around: id, page_size: PAGE });
        const place = answer.metadata?.around_index;
        if (typeof place !== "number") return null;
        take(reading, answer, (answer.page - 1) * PAGE);
        reading.pages.see(place, place);
      }
      show(reading, id);
      return rows.indexOf(id) ?? null;
    },
    async idsBetween(from, to) {
      const reading = current;
      if (!reading) return [];
      const ids: string[] = [];
      for (const part of lay().between(from, to))
        if ("ids" in part) ids.push(...part.ids);
        else ids.push(...(await idsOf(reading, part.from, part.to)));
      return ids;
    },
    hold: holds.hold,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    refresh() {
      const asked = options.query();
      const latest = next ?? current;
      if (!asked) {
        // the view shows something else than rows
        next?.end();
        current?.end();
        next = undefined;
        current = undefined;
        return changed();
      }
      if (latest && latest.key === asked.key && latest.viewId === asked.viewId) return changed();
      begin(asked);
    },
    startOver() {
      const asked = options.query();
      if (asked && (next ?? current)) begin(asked);
    },
    readAgain: () => readAgain(),
    placed: changed,
    end() {
      clearTimeout(rest);
      clearTimeout(again);
      next?.end();
      current?.end();
      next = undefined;
      current = undefined;
      listeners.clear();
    },
  };
  return rows;

  /** Settles when the latest question has its answer: who asks for a record means the rows that come now. */
  function newest(): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (next) return;
        listeners.delete(check);
        resolve();
      };
      listeners.add(check);
      check();
    });
  }

  function begin(asked: RowsQuery): void {
    next?.end();
    next = undefined;
    if (current && current.viewId !== asked.viewId) {
      // rows of another view would pass for this one's
      current.end();
      current = undefined;
      wanted = [0, 0];
    }
    options.onStatus(current ? "ready" : "loading");
    next = read(asked);
    next.pages.see(...wanted);
    changed();
  }

  async function idsOf(reading: Reading, from: number, to: number): Promise<string[]> {
    const known = Array.from(
      { length: to - from },
      (_, index) => reading.asked.get(from + index) ?? reading.pages.list().itemAt(from + index)?.id,
    );
    if (known.every((id) => id !== undefined)) return known;
    if (reading.isTree) return (await reading.pages.read(from, to - 1)).map(({ id }) => id);
    const size = TABLE_LIMITS.idPage;
    const ids: string[] = [];
    const before = lastRead;
    for (let page = Math.floor(from / size); page * size < to; page++) {
      const query = { ...reading.query, fields: [], page: page + 1, page_size: size };
      const { records: found } = await options.page(reading.viewId, query);
      const own = found.map((record) => recordOf(record).id);
      ids.push(...own.slice(Math.max(0, from - page * size), to - page * size));
    }
    if (before === lastRead) for (const [index, id] of ids.entries()) reading.asked.set(from + index, id);
    return ids;
  }

  /** Opens whatever hides a record. */
  function show(reading: Reading, id: string): void {
    const { folded, openRows } = shown();
    const item = reading.items.get(id);
    const around = (reading.groups?.places ?? []).filter(
      ({ place, count }) => item && item.place >= place && item.place < place + count,
    );
    const isAround = new Set(around.map(({ path }) => path));
    const open = new Set(openRows);
    const parentOf = (child: string) => reading.treePlaces.get(child)?.parent_id;
    for (let parent = parentOf(id); parent; parent = parentOf(parent)) open.add(parent);
    options.open(
      folded.filter((path) => !isAround.has(path)),
      open,
    );
    changed();
  }

  function treeRow(reading: Reading, id: string): TreeRow | undefined {
    const place = reading.treePlaces.get(id);
    if (!place) return undefined;
    return {
      depth: place.depth,
      hasChildren: place.has_children,
      isOpen: shown().openRows.has(id),
      parentId: place.parent_id,
      rootNumber: numberInGroup(reading.groups?.places ?? [], place.root),
    };
  }
}

const recordOf = (found: TableRecord | CalendarOccurrence): TableRecord =>
  "record" in found ? found.record : found;

const isNarrowed = ({ query }: Reading) => Boolean(query.search) || (query.filters?.length ?? 0) > 0;

/** The innermost group of these values. */
function groupOf(
  { tree, places }: NonNullable<Reading["groups"]>,
  values: Readonly<Record<string, CellValue | null>> | undefined,
): GroupPlace | undefined {
  if (!values) return undefined;
  const path = groupPath(tree.fields.map(({ field_id }) => values[field_id] ?? null));
  return places.find((group) => group.isLeaf && group.path === path);
}
