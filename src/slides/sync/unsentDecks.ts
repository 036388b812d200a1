/*
 * Gathers the deck edits that the server lacks from two stores, pages left by windows and unsent
 * document copies, and brings both into one shape. The same list feeds the overview of unsent
 * work, which drops the pages, and the export, which writes them out as JSON beside their plain
 * text.
 */
import { applyUpdate, Doc } from "yjs";
import { readMeta, readPages } from "#protocol/slides/document.ts";
import { wordsOfPage } from "#protocol/slides/words.ts";
import { projectPageToSlidePage } from "#protocol/slides/record.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { listUnsentCopies } from "#src/realtime/unsentCopies.ts";
import i18n from "#src/services/i18n.ts";
import { orNothing, type UnsentWork, unsentWork } from "#src/services/unsentWork.ts";
import { dropLeftPages, listLeftPages } from "./leftPages.ts";

/** A deck with edits that the server lacks. */
interface UnsentDeck extends UnsentWork {
  pages: SlidePage[];
}

export const unsentDecks = unsentWork(async () => (await list()).map(({ pages: _pages, ...work }) => work));

/** Exports edits that were never sent, so that nobody's words are stuck here when their deck has gone. */
export async function exportUnsentDecks() {
  const decks = (await list()).map(({ id, label, pages }) => ({
    id,
    name: label,
    text: pages.map(wordsOfPage).join("\n\n"),
    pages,
  }));
  return {
    filename: "kivslide-offline-edits.json",
    mimeType: "application/json",
    data: JSON.stringify(decks, null, 2),
  };
}

/**
 * The results are joined, not merged: a deck with work in both stores appears twice, its left
 * pages first.
 */
const list = async (): Promise<UnsentDeck[]> =>
  (await Promise.all([orNothing(listLeft()), orNothing(listCopies())])).flat();

async function listLeft(): Promise<UnsentDeck[]> {
  // The deck's id becomes the entry's id, while the record's own id is kept for clearing just that
  // record.
  return (await listLeftPages()).map(({ id: leftId, projectId: id, pages: records, baseVersion }) => {
    const pages = records.map((page) => projectPageToSlidePage(page));
    // Left pages carry no deck name, so the first line of the first page stands in. There must be
    // at least one page.
    const label = wordsOfPage(pages[0]!).split("\n")[0] || i18n.t("kivslide:untitled");
    const bytes = JSON.stringify(records).length;
    return { id, label, bytes, pages, metadata: { baseVersion }, clear: () => dropLeftPages(leftId) };
  });
}

/** Unsent edits of decks that were edited offline. */
const listCopies = async (): Promise<UnsentDeck[]> =>
  (await listUnsentCopies("slide")).map(({ copy, ...work }) => {
    const document = new Doc();
    // A copy is a series of Yjs updates; name and pages can be read only once they are applied.
    for (const update of copy.updates) applyUpdate(document, update);
    const label = readMeta(document).name || i18n.t("kivslide:untitled");
    return { ...work, label, pages: readPages(document) };
  });
