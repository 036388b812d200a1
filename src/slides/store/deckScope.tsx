import { createContext, type ReactNode, use, useDeferredValue, useMemo } from "react";
import { useStore } from "zustand";
import { isWaiting } from "#src/docs/waitingPictures.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "../elements/assets.ts";
import { createDeck, type Deck } from "./deck.ts";
import { useOwnPictures } from "./ownPictures.ts";
import type { SlideEditorStore } from "./state.ts";

const DeckContext = createContext<Deck | null>(null);

/** The deck of the pane that was used last. Until there is one, an empty one answers. */
let used: Deck = createDeck();

/** Notes that the person presses or types in the deck's pane. */
export const markDeckUsed = (deck: Deck) => void (used = deck);
export const isDeckUsed = (deck: Deck) => used === deck;

/** Gives the components below it this deck to read. */
export function DeckScope({ deck, children }: { deck: Deck; children: ReactNode }) {
  const addresses = useOwnPictures((state) => state.addresses);
  const addressOf = useMemo<AssetAddress>(
    () => (src) => {
      if (!src.startsWith(STORED_ASSET)) return dataAddress(src);
      const id = src.slice(STORED_ASSET.length);
      // what waits on another computer comes later
      return addresses[id] ?? (isWaiting(id) ? undefined : toLocalFileUrl(src) || undefined);
    },
    [addresses],
  );
  return (
    <DeckContext value={deck}>
      <SlideAssets value={addressOf}>{children}</SlideAssets>
    </DeckContext>
  );
}

export const useDeck = (): Deck => use(DeckContext) ?? used;

/** `useSlideEditorStore((deck) => deck.zoom)`. What isn't a component asks for the pane that was used last. */
export const useSlideEditorStore = Object.assign(
  <Selected,>(select: (store: SlideEditorStore) => Selected): Selected => useStore(useDeck().store, select),
  {
    getState: () => used.store.getState(),
    setState: (changes: Partial<SlideEditorStore>) => used.store.setState(changes),
    subscribe: (listener: (store: SlideEditorStore, before: SlideEditorStore) => void) =>
      used.store.subscribe(listener),
  },
);

/** The ids of what is selected, for panels: whoever takes hold of an element doesn't wait until they are drawn anew. */
export const useSelectionInPanels = (): readonly string[] =>
  useDeferredValue(useSlideEditorStore((deck) => deck.selectedElementIds));
