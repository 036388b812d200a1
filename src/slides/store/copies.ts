import { createElementId, createPageId } from "#protocol/slides/ids.ts";
import type { SlideAnimation, SlideElement, SlidePage } from "#protocol/slides/model.ts";

/** New elements like these. Groups and the lines between them are among the copies as they were among the originals. */
export function copyElements(elements: readonly SlideElement[]): {
  copies: SlideElement[];
  idOf: ReadonlyMap<string, string>;
} {
  const idOf = new Map(elements.map(({ id }) => [id, createElementId()]));
  const groups = new Map<string, string>();
  const copies = elements.map((element): SlideElement => {
    const { id, groupId } = element;
    if (groupId && !groups.has(groupId)) groups.set(groupId, createElementId());
    const copy = { ...element, id: idOf.get(id)!, ...(groupId && { groupId: groups.get(groupId)! }) };
    if (copy.type !== "line") return copy;
    const { fromId, toId } = copy;
    return {
      ...copy,
      ...(fromId && { fromId: idOf.get(fromId) ?? fromId }),
      ...(toId && { toId: idOf.get(toId) ?? toId }),
    };
  });
  return { copies, idOf };
}

/** How the copies move: as those do of which they are made. */
export const copyAnimations = (
  animations: readonly SlideAnimation[] | undefined,
  idOf: ReadonlyMap<string, string>,
): SlideAnimation[] =>
  (animations ?? []).flatMap((each) => {
    const elId = idOf.get(each.elId);
    return elId ? [{ ...each, id: createElementId(), elId }] : [];
  });

/** Copies a page. The animations and notes of the copy belong to its own elements. */
export function copyPage(page: SlidePage): SlidePage {
  const { copies, idOf } = copyElements(page.elements);
  const { animations: moves, notes, ...rest } = page;
  const animations = copyAnimations(moves, idOf);
  return {
    ...rest,
    id: createPageId(),
    elements: copies,
    // those of elements that are gone stay behind
    ...(animations.length > 0 && { animations }),
    ...(notes && {
      notes: notes.map((note) => ({
        ...note,
        id: createElementId(),
        ...(note.elId && { elId: idOf.get(note.elId) ?? note.elId }),
      })),
    }),
  };
}
