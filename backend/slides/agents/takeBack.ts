/*
 * Gives a deck to the undoing of agents' steps as a map from piece to text, and puts such pieces
 * back into its pages.
 */
import { readPages } from "#protocol/slides/document.ts";
import type { Backend } from "../../core/backend.ts";
import type { Pieces } from "../../versions/agentSteps.ts";
import { nameOf } from "../catalog/names.ts";
import { piecesOf, putBack } from "../pages/pieces.ts";
import { writePages } from "../pages/writePages.ts";
import { findProject } from "../schema.ts";

/** What agents did to a deck goes back element by element. */
export const deckPieces = (backend: Backend): Pieces => ({
  read(id) {
    const project = findProject(backend.db, id);
    // A deck that is gone has no pieces, which is no error.
    if (!project) return new Map();
    const pages = backend.collaboration.documents("slide").read(nameOf(project), readPages);
    return new Map(piecesOf(pages).map(({ piece, text }) => [piece, text]));
  },
  async write(who, id, pieces) {
    // Runs on the document handed over by the write, so pieces are put back into the pages as they
    // are then.
    const back = (document: Parameters<typeof readPages>[0]) => putBack(readPages(document), pieces);
    await writePages(backend, id, back, { who, origin: "version" });
  },
});
