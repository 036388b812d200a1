import { createElementId, createPageId } from "#protocol/slides/ids.ts";
import type { SlideElement, SlidePage } from "#protocol/slides/model.ts";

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

/** Its animations and notes belong to the elements of the copy. */
export function copyPage(page: SlidePage): SlidePage {
  const { copies, idOf } = copyElements(page.elements);
  const { animations, notes } = page;
  return {
    ...page,
    id: createPageId(),
    elements: copies,
    ...(animations && {
      animations: animations.map((each) => ({
        ...each,
        id: createElementId(),
        elId: idOf.get(each.elId) ?? each.elId,
      })),
    }),
    ...(notes && {
      notes: notes.map((note) => ({
        ...note,
        id: createElementId(),
        ...(note.elId && { elId: idOf.get(note.elId) ?? note.elId }),
      })),
    }),
  };
}
