/*
 * Plays animations on the canvas with timers. playOrder splits them into groups that run one after
 * the other, and for each effect one timer starts an animated copy while a second leaves the
 * element shown or hidden. A deck has one preview at a time: it ends by itself, on a change of
 * page or when the next one starts, and its end restores the elements.
 */
import type { SlideAnimation } from "#protocol/slides/model.ts";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import { animationStyle } from "../../show/elementAnimation.ts";
import { playOrder } from "../../show/playOrder.ts";
import type { Deck } from "../../store/deck.ts";
import "../../show/show.css";

/**
 * Milliseconds between one group and the next, and after the last one before everything is
 * restored.
 */
const PAUSE_MS = 300;

/**
 * How to stop the preview that is running in a deck. The weak keys don't keep a closed deck in
 * memory.
 */
const ends = new WeakMap<Deck, () => void>();

/**
 * Shows on the canvas how elements move, one click after the other. Copies of them do: the elements themselves stay as they
 * are, and only hide meanwhile.
 */
export function previewAnimations(deck: Deck, animations: readonly SlideAnimation[]): void {
  // Must come before the new stage, or the old timers would go on changing the same elements.
  ends.get(deck)?.();
  const stage = createStage(deck);
  const timers: ReturnType<typeof setTimeout>[] = [];
  const at = (ms: number, run: () => void) => void timers.push(setTimeout(run, ms));
  // Going backwards lets an element's first animation have the last word: with "in" and later
  // "out", it starts hidden.
  for (const { elId, type } of animations.toReversed())
    if (type === "in") stage.hide(elId);
    else stage.show(elId);

  let start = 0;
  for (const steps of playOrder(animations, lengthOf)) {
    for (const { effects, offset } of steps)
      for (const effect of effects) {
        at(start + offset, () => stage.play(effect));
        // With offset 0, duration 500 and delay 200, the copy goes away after 700 ms.
        at(start + offset + lengthOf(effect), () =>
          effect.type === "out" ? stage.hide(effect.elId) : stage.show(effect.elId),
        );
      }
    // If the last step has offset 0 and length 500, the next group starts 800 ms after this one.
    const last = steps.at(-1)!;
    start += last.offset + last.length + PAUSE_MS;
  }
  const end = () => {
    for (const timer of timers) clearTimeout(timer);
    endWatching();
    stage.clear();
    ends.delete(deck);
  };
  const endWatching = deck.store.subscribe(({ currentPageIndex }, before) => {
    if (currentPageIndex !== before.currentPageIndex) end();
  });
  at(start, end);
  ends.set(deck, end);
}

const lengthOf = ({ duration, delay = 0 }: SlideAnimation) => duration + delay;

function createStage(deck: Deck) {
  const { frame } = canvasToolsOf(deck);
  // Holds the nodes themselves, so clear can reach them without looking them up by id.
  const hidden = new Set<HTMLElement>();
  const copies = new Map<string, HTMLElement>();
  const dropCopy = (id: string) => {
    copies.get(id)?.remove();
    copies.delete(id);
  };
  const hide = (id: string) => {
    dropCopy(id);
    const original = frame(id);
    if (!original) return;
    original.style.visibility = "hidden";
    hidden.add(original);
  };
  const show = (id: string) => {
    dropCopy(id);
    frame(id)?.style.removeProperty("visibility");
  };
  return {
    hide,
    show,
    play(animation: SlideAnimation) {
      const { elId } = animation;
      const original = frame(elId);
      if (!original) return;
      // Removes an earlier copy and makes the original visible first, since a clone would take
      // over its hidden style.
      show(elId);
      const copy = original.cloneNode(true) as HTMLElement;
      // Leaves the original as the only node with this id.
      copy.removeAttribute("data-element-id");
      copy.style.pointerEvents = "none";
      // The animation styles go on an inner layer, so they don't overwrite the styles that the
      // copy has from the original.
      const layer = document.createElement("div");
      layer.className = "kivslide-show-layer";
      layer.append(...copy.childNodes);
      // Custom properties can only be set with setProperty; plain assignment would drop them.
      for (const [name, value] of Object.entries(animationStyle(animation)))
        if (name.startsWith("--")) layer.style.setProperty(name, String(value));
        else Object.assign(layer.style, { [name]: value ?? "" });
      copy.append(layer);
      hide(elId);
      original.after(copy);
      // Noted only after hide, which removes whatever copy is on record for the element.
      copies.set(elId, copy);
    },
    clear() {
      for (const id of copies.keys()) dropCopy(id);
      for (const original of hidden) original.style.removeProperty("visibility");
    },
  };
}
