import type { Doc } from "yjs";
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import {
  editSlideDocument,
  slideDocument,
  type SlideDocumentMeta,
  type SlidePagesChange,
  writePages as writeInto,
} from "#protocol/slides/document.ts";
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
  /** What it does in an agent's run, or in taking that back. */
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
      requireRoom(document, { changed, deleted });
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

/** More than a window could open is refused. */
function requireRoom(document: Doc, { changed, deleted = [] }: SlidePagesChange) {
  const sizes = new Map<string, number>();
  for (const [id, page] of slideDocument(document).pages)
    sizes.set(id, (page.get("elements") as { size?: number } | undefined)?.size ?? 0);
  for (const id of deleted) sizes.delete(id);
  for (const { id, elements } of changed) sizes.set(id, elements.length);
  const cells = changed.flatMap(({ elements }) =>
    elements.map((element) => (element.type === "table" ? element.data.flat().length : 0)),
  );
  const counts = [...sizes.values()];
  const isTooLarge =
    counts.length > SLIDE_LIMITS.pages ||
    counts.some((count) => count > SLIDE_LIMITS.elementsOfPage) ||
    counts.reduce((sum, count) => sum + count, 0) > SLIDE_LIMITS.elements ||
    cells.some((count) => count > SLIDE_LIMITS.cellsOfTable);
  if (isTooLarge) throw slideFailure("SLIDES_TOO_LARGE");
}
