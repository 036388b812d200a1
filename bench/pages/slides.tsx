/*
 * Shows the slide editor on a generated deck, with the address deciding on theme, language, size,
 * page and mode. The deck is filled before the first render, because the view is handed the
 * presentation straight from the store and counts on it being there.
 */
import { createRoot } from "react-dom/client";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { SlideEditorView } from "#src/slides/frame/slideEditorView.tsx";
import { createDeck, type Deck } from "#src/slides/store/deck.ts";
import { DeckScope, markDeckUsed } from "#src/slides/store/deckScope.tsx";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";
import { largeDeck } from "./largeDeck.ts";

/**
 * A deck without host and backend: `npx vite`, then /bench/pages/slides.html?pages=300&page=7&theme=dark&language=de-DE
 */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
// Rendering waits for the texts, so no measurement includes their loading.
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

const deck = createDeck();
markDeckUsed(deck);
deck.store.getState().setPresentation(largeDeck(Number(query.get("pages") ?? 300)));
// The address counts pages from 1, the store from 0: page=7 selects 6, and without a page it is
// the first.
deck.store.getState().setCurrentPage(Number(query.get("page") ?? 1) - 1);

// Only mode=read turns editing off; a missing or different value leaves it on.
createRoot(document.getElementById("root")!).render(
  <TooltipProvider>
    <DeckScope deck={deck}>
      <div className="flex h-full">
        <SlideEditorView data={deck.store.getState().presentation!} canEdit={query.get("mode") !== "read"} />
      </div>
    </DeckScope>
  </TooltipProvider>,
);

declare global {
  interface Window {
    /** The open deck, for scripts that measure it. */
    openedDeck: Deck;
  }
}
window.openedDeck = deck;
