import { createElementId } from "#protocol/slides/ids.ts";
import type { AnimationType, SlideAnimation } from "#protocol/slides/model.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";

const USUAL_MS = 500;

/** Animates what is selected: the next click brings all of it. Answers the new animations. */
export function animateSelected(deck: Deck, type: AnimationType, effect: string): SlideAnimation[] {
  const animations = deck.store
    .getState()
    .selectedElements()
    .map(({ id }, at): SlideAnimation => ({
      id: createElementId(),
      elId: id,
      type,
      effect,
      duration: USUAL_MS,
      trigger: at === 0 ? "click" : "meantime",
    }));
  if (animations.length > 0)
    editInStep(deck, ({ addAnimation }) => animations.forEach((animation) => addAnimation(animation)));
  return animations;
}

/** `to` is the place that it has in the end. */
export function moveAnimation(deck: Deck, from: number, to: number): void {
  const last = (deck.store.getState().currentPage()?.animations?.length ?? 0) - 1;
  if (from === to || from < 0 || to < 0) return;
  editInStep(deck, ({ reorderAnimations }) => {
    // the store puts an animation before another one, and so never at the end
    const isLast = to === last;
    reorderAnimations(from, to > from && !isLast ? to + 1 : to);
    if (isLast) reorderAnimations(last, last - 1);
  });
}

/** At which click of the show each animation plays; 0 for what comes with the page. */
export function clicksOf(animations: readonly SlideAnimation[]): number[] {
  let clicks = 0;
  return animations.map(({ trigger }) => (trigger === "click" ? ++clicks : clicks));
}
