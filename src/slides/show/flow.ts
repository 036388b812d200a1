import { type SlideAnimation, type SlidePage, TURNING_MODES } from "#protocol/slides/model.ts";
import { playOrder } from "./playOrder.ts";
import { PAGE_CHANGE_MS } from "./values.ts";

export type TurnDirection = "next" | "prev";

/** How far a show has got. */
export interface ShowPlace {
  pageId: string;
  /** Where the page stood: should somebody delete it, the show goes on there. */
  index: number;
  /** How many steps of the page have begun. */
  begun: number;
  moment: "turning" | "playing" | "still" | "ended";
  direction: TurnDirection;
  /** The page that leaves while this one comes in, as far as it was shown. */
  leaving?: Pick<ShowPlace, "pageId" | "begun"> | undefined;
}

type Pages = readonly SlidePage[];

interface Step {
  effects: readonly SlideAnimation[];
  length: number;
  /** Whether the step begins with a click; the others follow by themselves. */
  waits: boolean;
}

const isPassedOver = ({ slideType }: SlidePage) => slideType === "hidden";

/** A hidden page shows to whoever starts with it, or follows a link there. */
export const startShow = (pages: Pages, index?: number): ShowPlace =>
  arrive(pages, index ?? Math.max(0, pageAfter(pages, -1)), "next");

/** The first or the last page that isn't passed over; where all are, the show stays. */
export function goToEnd(pages: Pages, place: ShowPlace, end: "first" | "last"): ShowPlace {
  const index = end === "first" ? pageAfter(pages, -1) : pageBefore(pages, pages.length);
  return index < 0 ? place : goTo(pages, place, index);
}

/** Where the page stands now. */
export function pageIndexOf(pages: Pages, { pageId, index }: ShowPlace): number {
  const at = pages.findIndex(({ id }) => id === pageId);
  return at >= 0 ? at : Math.max(0, Math.min(index, pages.length - 1));
}

/** Ends what moves, or goes on with the next click of the page, or to the next page. */
export function goOn(pages: Pages, place: ShowPlace): ShowPlace {
  if (place.moment === "ended") return place;
  const at = pageIndexOf(pages, place);
  const steps = stepsOf(pages[at]);
  if (place.moment === "playing") {
    const next = steps.findIndex(({ waits }, step) => step >= place.begun && waits);
    return still(place, next < 0 ? steps.length : next);
  }
  if (place.begun < steps.length) return begin(place);
  const next = pageAfter(pages, at);
  return next < 0 ? { ...still(place), moment: "ended" } : arrive(pages, next, "next", place);
}

/** The page that comes after this one; -1 behind the last one. */
export const pageAfter = (pages: Pages, at: number): number =>
  pages.findIndex((page, index) => index > at && !isPassedOver(page));

const pageBefore = (pages: Pages, at: number): number =>
  pages.findLastIndex((page, index) => index < at && !isPassedOver(page));

/** Takes the last click back, or goes to the page before, as it was left. */
export function goBack(pages: Pages, place: ShowPlace): ShowPlace {
  if (place.moment === "ended") return still(place);
  const at = pageIndexOf(pages, place);
  const steps = stepsOf(pages[at]);
  const click = steps.findLastIndex(({ waits }, step) => step < place.begun && waits);
  if (click >= 0) return still(place, click);
  const before = pageBefore(pages, at);
  return before < 0 ? place : arrive(pages, before, "prev", place, stepsOf(pages[before]).length);
}

export function goTo(pages: Pages, place: ShowPlace, index: number): ShowPlace {
  const at = pageIndexOf(pages, place);
  if (index === at) return place.moment === "ended" ? still(place) : place;
  return arrive(pages, index, index > at ? "next" : "prev", place);
}

/** How long the moment lasts; nothing while the show waits for a click. */
export function lengthOfMoment(pages: Pages, place: ShowPlace): number | undefined {
  if (place.moment === "turning") return PAGE_CHANGE_MS;
  if (place.moment !== "playing") return undefined;
  return stepsOf(pages[pageIndexOf(pages, place)])[place.begun - 1]?.length ?? 0;
}

/** What follows by itself when the moment is over. */
export function followOn(pages: Pages, place: ShowPlace): ShowPlace {
  const next = stepsOf(pages[pageIndexOf(pages, place)])[place.begun];
  return next && !next.waits ? begin(place) : still(place);
}

function arrive(
  pages: Pages,
  index: number,
  direction: TurnDirection,
  from?: ShowPlace,
  begun = 0,
): ShowPlace {
  const page = pages[index];
  const place = { pageId: page?.id ?? "", index, begun, direction };
  const turns = from && TURNING_MODES.some((mode) => mode === page?.turningMode);
  return turns
    ? { ...place, moment: "turning", leaving: { pageId: from.pageId, begun: from.begun } }
    : followOn(pages, { ...place, moment: "still" });
}

const begin = (place: ShowPlace): ShowPlace => ({
  ...place,
  begun: place.begun + 1,
  moment: "playing",
  leaving: undefined,
});

const still = (place: ShowPlace, begun = place.begun): ShowPlace => ({
  ...place,
  begun,
  moment: "still",
  leaving: undefined,
});

// ---- A page's steps

const known = new WeakMap<SlidePage, Step[]>();
const NO_STEPS: Step[] = [];

export function stepsOf(page: SlidePage | undefined): readonly Step[] {
  if (!page?.animations?.length) return NO_STEPS;
  const steps = known.get(page) ?? readSteps(page);
  known.set(page, steps);
  return steps;
}

function readSteps({ elements, animations = [] }: SlidePage): Step[] {
  // nobody shall press for something that isn't there
  const shown = new Set(elements.flatMap(({ id, visible }) => (visible === false ? [] : [id])));
  const effects = animations.filter(({ elId }) => shown.has(elId));
  return playOrder(effects, ({ duration, delay = 0 }) => duration + delay).flatMap((click) =>
    click.map(({ effects: together, length }, at) => ({
      effects: together,
      length,
      waits: at === 0 && together[0]!.trigger === "click",
    })),
  );
}

/** The elements that don't show on the page, once so many of its steps have been. */
export function hiddenAfter(page: SlidePage, begun: number): ReadonlySet<string> {
  const steps = stepsOf(page);
  const hidden = new Set<string>();
  const change = ({ type, elId }: SlideAnimation, hiding: SlideAnimation["type"], showing: typeof hiding) => {
    if (type === hiding) hidden.add(elId);
    else if (type === showing) hidden.delete(elId);
  };
  // an effect that brings something in hides it until then
  for (const { effects } of steps.toReversed())
    for (const effect of effects.toReversed()) change(effect, "in", "out");
  for (const { effects } of steps.slice(0, begun)) for (const effect of effects) change(effect, "out", "in");
  return hidden;
}
