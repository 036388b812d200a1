import type { DndContextProps } from "@dnd-kit/core";
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react";
import type { KanbanColumn } from "#src/tables/data/types.ts";
import { isFocusLost } from "#src/ui/focus.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import type { CardPlace } from "./moveCard.ts";

interface CarriedCard {
  id: string;
  /** Where the card would go; nothing while the pointer is beside the columns. */
  place: CardPlace | null;
  byKeys: boolean;
}

/** How long a card that was moved by keys is followed: longer than it takes until others' answer has come. */
const FOLLOWED_MS = 3_000;

interface CarryOptions {
  board: RefObject<HTMLElement | null>;
  columns: readonly KanbanColumn[];
  /** Keys of columns that show no cards. */
  folded: readonly string[];
  mayCarry: boolean;
  /** Whether cards of one column stand in an order of their own. */
  isSorted: boolean;
  nameOf: (column: KanbanColumn) => string;
  /** Has nothing else move while a card is carried. */
  hold: () => () => void;
  onDrop: (recordId: string, place: CardPlace) => void;
}

/** Cards are carried by the pointer, or by the keys: blank, arrows, blank. */
export function useCarriedCard({
  board,
  columns,
  folded,
  mayCarry,
  isSorted,
  nameOf,
  hold,
  onDrop,
}: CarryOptions) {
  const say = useKitTexts();
  const [carried, setCarried] = useState<CarriedCard | null>(null);
  /** The same, before it is drawn: a hand may lift and throw a card within one drawing. */
  const now = useRef<CarriedCard>(null);
  const pointer = useRef<Point>(null);
  const [spoken, setSpoken] = useState("");
  const release = useRef<() => void>(null);
  /** A card that went elsewhere is drawn there anew: the keyboard follows it. */
  const followed = useRef<{ id: string; until: number }>(null);

  useEffect(() => () => release.current?.(), []);
  useEffect(() => {
    board.current?.querySelector("[data-drop-line]")?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [board, carried]);
  useEffect(() => {
    const { id, until } = followed.current ?? {};
    if (!id) return;
    const card = board.current?.querySelector(`[data-card="${CSS.escape(id)}"] [data-open-record]`);
    if (Date.now() > until! || !(isFocusLost() || document.activeElement === card)) followed.current = null;
    else if (card instanceof HTMLElement) card.focus();
  });

  const carry = (next: CarriedCard | null) => {
    now.current = next;
    setCarried(next);
  };
  const lift = (id: string, byKeys: boolean) => {
    release.current?.();
    const letMove = hold();
    const stopWatching = byKeys ? undefined : watchPointer(pointer, () => end(true));
    release.current = () => {
      letMove();
      stopWatching?.();
    };
    const column = columns.find(({ ids }) => ids.includes(id));
    const place = column ? { key: column.key, index: column.ids.indexOf(id) } : null;
    carry({ id, place, byKeys });
    if (place) setSpoken(say("sortable.lifted", positionOf(columns, place, id)));
  };
  const followPointer = () => {
    const { id, place: before } = now.current ?? {};
    if (!id || !pointer.current || !board.current) return;
    const place = placeAt(board.current, columns, id, pointer.current);
    if (place?.key !== before?.key || place?.index !== before?.index) carry({ id, place, byKeys: false });
  };
  const end = (isDropped: boolean) => {
    if (!now.current) return;
    if (!now.current.byKeys) followPointer();
    const { id, place, byKeys } = now.current;
    release.current?.();
    release.current = null;
    carry(null);
    if (isDropped && place) {
      if (byKeys) followed.current = { id, until: Date.now() + FOLLOWED_MS };
      onDrop(id, place);
      setSpoken(say("sortable.dropped", positionOf(columns, place, id)));
    } else setSpoken(say("sortable.cancelled"));
  };

  const dnd: DndContextProps = {
    onDragStart: ({ active }) => lift(String(active.data.current?.["recordId"]), false),
    onDragMove: followPointer,
    onDragEnd: () => end(true),
    onDragCancel: () => end(false),
  };

  const readKey = (event: KeyboardEvent, id: string) => {
    const isSpace = event.key === " ";
    if (!carried) {
      if (!isSpace || !mayCarry) return;
      event.preventDefault();
      return lift(id, true);
    }
    if (!carried.byKeys || carried.id !== id || !carried.place) return;
    const step = STEPS[event.key];
    if (step) {
      const place = stepped(columns, folded, carried.place, id, step, isSorted);
      const column = columns.find(({ key }) => key === place.key)!;
      carry({ ...carried, place });
      setSpoken(`${nameOf(column)}. ${say("sortable.moved", positionOf(columns, place, id))}`);
    } else if (isSpace || event.key === "Enter") end(true);
    else if (event.key === "Escape") end(false);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return {
    carried,
    /** What screen readers say. */
    spoken,
    dnd,
    readKey,
    /** Puts the carried card down, as whoever goes elsewhere with the focus has let go of it. */
    letGo: () => carried?.byKeys && end(false),
  };
}

const STEPS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

const othersIn = (column: KanbanColumn | undefined, id: string) =>
  column?.ids.filter((other) => other !== id) ?? [];

const positionOf = (columns: readonly KanbanColumn[], { key, index }: CardPlace, id: string) => ({
  position: index + 1,
  total:
    othersIn(
      columns.find((column) => column.key === key),
      id,
    ).length + 1,
});

function stepped(
  columns: readonly KanbanColumn[],
  folded: readonly string[],
  place: CardPlace,
  id: string,
  [x, y]: readonly [number, number],
  isSorted: boolean,
): CardPlace {
  const open = columns.filter(({ key }) => !folded.includes(key));
  const at = open.findIndex(({ key }) => key === place.key);
  const column = open[Math.max(0, Math.min(open.length - 1, at + x))] ?? columns[0]!;
  const most = othersIn(column, id).length;
  const index = isSorted ? place.index : place.index + y;
  return { key: column.key, index: Math.max(0, Math.min(most, index)) };
}

interface Point {
  x: number;
  y: number;
}

export function pointOf(event: Event): Point | undefined {
  const point = "touches" in event ? (event as TouchEvent).touches[0] : (event as MouseEvent);
  return point && { x: point.clientX, y: point.clientY };
}

/**
 * Where the pointer is, until the returned function is called. The toolkit tells it a drawing later, adds what was
 * scrolled meanwhile, and says nothing at all of a card that is thrown within one drawing.
 */
function watchPointer(point: { current: Point | null }, onLetGo: () => void): () => void {
  const watching = new AbortController();
  const options = { capture: true, signal: watching.signal };
  const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
    point.current = { x, y };
  };
  point.current = null;
  window.addEventListener("pointermove", follow, options);
  window.addEventListener(
    "pointerup",
    (event) => {
      follow(event);
      // behind the toolkit, where that says something
      setTimeout(onLetGo);
    },
    options,
  );
  return () => watching.abort();
}

function placeAt(
  board: HTMLElement,
  columns: readonly KanbanColumn[],
  id: string,
  { x, y }: Point,
): CardPlace | null {
  for (const box of board.querySelectorAll<HTMLElement>("[data-column]")) {
    const { left, right } = box.getBoundingClientRect();
    if (x < left || x > right) continue;
    const key = box.dataset["column"]!;
    const others = othersIn(
      columns.find((column) => column.key === key),
      id,
    );
    const cards = [...box.querySelectorAll<HTMLElement>("[data-card]")].filter(
      (card) => card.dataset["card"] !== id,
    );
    const next = cards.find((card) => {
      const { top, height } = card.getBoundingClientRect();
      return y < top + height / 2;
    });
    const last = cards.at(-1);
    // further cards than those in sight aren't drawn
    const index = next
      ? others.indexOf(next.dataset["card"]!)
      : last
        ? others.indexOf(last.dataset["card"]!) + 1
        : 0;
    return { key, index };
  }
  return null;
}
