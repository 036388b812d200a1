import { type Doc, Map as SharedMap } from "yjs";
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import {
  editSlideDocument,
  slideDocument,
  type SlideDocumentMeta,
  type SlidePagesChange,
  writePages as writeInto,
} from "#protocol/slides/document.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { keepBefore } from "../../versions/keep.ts";
import type { AgentStep } from "../../versions/agentSteps.ts";
import { nameOf } from "../catalog/names.ts";
import { placeOf } from "../catalog/records.ts";
import { slideFailure } from "../failures.ts";
import { findProject } from "../schema.ts";
import { stepsOf } from "./pieces.ts";
import { settle } from "./settle.ts";

/** Who writes beside the editors: an agent, an import, the history, or a window whose connection stays closed. */
type SlideWriteOrigin = "agent" | "import" | "version" | "save";

/** The origin of such a transaction in the shared document. */
export interface SlideWrite {
  who: Actor;
  origin: SlideWriteOrigin;
  /** The steps of an agent's run, or of taking that back. */
  steps: readonly AgentStep[];
}

export interface DeckChange extends Partial<SlidePagesChange> {
  meta?: SlideDocumentMeta;
}

/**
 * The one way to write into a deck from outside. Only what differs changes, so that nobody loses what they do meanwhile.
 * Whoever changes what stands there gives a function, which gets the document as it is at that moment; what it throws
 * leaves all as it was. The caller has asked whether `who` may write. Answers the version that it makes.
 */
export async function writePages(
  backend: Backend,
  projectId: string,
  change: DeckChange | ((document: Doc) => DeckChange),
  { who, origin }: Pick<SlideWrite, "who" | "origin">,
): Promise<number> {
  const { db, collaboration } = backend;
  const project = findProject(db, projectId);
  if (!project) throw failure("NOT_FOUND");
  const write: SlideWrite = { who, origin, steps: [] };
  await collaboration.documents("slide").change(
    nameOf(project),
    (document) => {
      const { changed = [], deleted, order, meta } = typeof change === "function" ? change(document) : change;
      // what was there once has room
      if (origin !== "version") requireRoom(document, { changed, deleted });
      if (origin !== "save") keepBefore(backend, placeOf(project), who.run);
      const work = () => writeInto(document, { changed, ...(deleted && { deleted }), order });
      const touched = [...changed.map(({ id }) => id), ...(deleted ?? [])];
      if (who.run) write.steps = stepsOf(document, touched, work);
      else work();
      if (meta) editSlideDocument(document).updateMeta(meta);
    },
    write,
  );
  settle(backend, projectId, who);
  db.run`UPDATE slide_projects SET is_sealed = 1 WHERE id = ${projectId} AND NOT is_sealed`;
  return findProject(db, projectId)!.version;
}

/** What grows beyond that which a window can open is refused. What is so large already may be changed and made smaller. */
function requireRoom(document: Doc, { changed, deleted = [] }: SlidePagesChange) {
  const { pages } = slideDocument(document);
  const sizes = new Map([...pages].map(([id, page]) => [id, partsOf(page, "elements").length]));
  const before = { pages: sizes.size, elements: sum(sizes.values()) };
  for (const id of deleted) sizes.delete(id);
  for (const { id, elements } of changed) sizes.set(id, elements.length);
  const isTooLarge =
    sizes.size > Math.max(SLIDE_LIMITS.pages, before.pages) ||
    sum(sizes.values()) > Math.max(SLIDE_LIMITS.elements, before.elements) ||
    changed.some(({ id, elements }) => {
      const known = new Map(partsOf(pages.get(id), "elements"));
      const hasOutgrown = (element: SlideElement) =>
        element.type === "table" &&
        element.data.flat().length >
          Math.max(SLIDE_LIMITS.cellsOfTable, partsOf(known.get(element.id), "cells").length);
      return (
        elements.length > Math.max(SLIDE_LIMITS.elementsOfPage, known.size) || elements.some(hasOutgrown)
      );
    });
  if (isTooLarge) throw slideFailure("SLIDES_TOO_LARGE");
}

const partsOf = (shared: unknown, name: string): [string, unknown][] => {
  const parts = shared instanceof SharedMap ? shared.get(name) : undefined;
  return parts instanceof SharedMap ? [...(parts as SharedMap<unknown>)] : [];
};
const sum = (sizes: Iterable<number>) => [...sizes].reduce((all, size) => all + size, 0);
