/*
 * Changes the elements and animations of a page, which is the current one unless `addElements` is
 * given another. Each action hands `editPage` a function from the old page to a new one, and
 * undefined from it means that nothing is edited. Elements added or updated here are also noted in
 * the shared set `made`, which `isMadeHere` asks later.
 */
import { followConnections } from "#protocol/slides/connections.ts";
import type { SlideAnimation, SlideElement, SlideElementUpdate, SlidePage } from "#protocol/slides/model.ts";
import { normalizeSlideElement, updatedElement } from "#protocol/slides/normalize.ts";
import { copyAnimations, copyElements } from "./copies.ts";
import type { SlideEditorActions, StoreTools } from "./state.ts";

/** How far a copy lies from its original. */
const COPY_OFFSET = 20;

/** Elements as this window has made them; from others come other objects. */
const made = new WeakSet<SlideElement>();

/** Whether the person has just changed the element. What follows from that is written here alone. */
export const isMadeHere = (element: SlideElement): boolean => made.has(element);

/**
 * The mark belongs to this very object, not to its id: a spread copy of it is unmarked. So it has
 * to be set last, after normalizing or updating. The set is weak and doesn't keep old elements in
 * memory.
 */
export function madeHere(element: SlideElement): SlideElement {
  made.add(element);
  return element;
}

type ElementActions = Pick<
  SlideEditorActions,
  | "addElement"
  | "addElements"
  | "updateElement"
  | "updateElements"
  | "deleteElements"
  | "duplicateElements"
  | "addAnimation"
  | "updateAnimation"
  | "removeAnimation"
  | "reorderAnimations"
>;

export function elementActions({ get, editPage }: StoreTools): ElementActions {
  const editCurrent = (change: (page: SlidePage) => SlidePage | undefined, changes = {}) =>
    editPage(get().currentPageIndex, change, changes);

  function addElements(
    elements: readonly SlideElement[],
    pageIndex = get().currentPageIndex,
    animations: readonly SlideAnimation[] = [],
  ) {
    if (elements.length === 0) return;
    const added = elements.map((element) => madeHere(normalizeSlideElement(element)));
    // New elements go to the end of the list, which is the front, and their animations after those
    // already there.
    const addTo = (page: SlidePage) =>
      withAnimations({ ...page, elements: [...page.elements, ...added] }, [
        ...(page.animations ?? []),
        ...animations,
      ]);
    editPage(pageIndex, addTo, { selectedElementIds: added.map(({ id }) => id) });
  }

  function updateElements(changes: readonly { id: string; updates: SlideElementUpdate }[]) {
    const updatesOf = new Map<string, SlideElementUpdate>();
    // Several changes to one id become one, where later fields win: {x: 1} and then {x: 2, y: 3}
    // give {x: 2, y: 3}.
    for (const { id, updates } of changes) updatesOf.set(id, { ...updatesOf.get(id), ...updates });
    editCurrent((page) => {
      if (!page.elements.some(({ id }) => updatesOf.has(id))) return undefined;
      const elements = page.elements.map((element) => {
        const updates = updatesOf.get(element.id);
        return updates ? madeHere(updatedElement(element, updates)) : element;
      });
      // Needs the elements before and after the change, so it runs once, when all updates are in.
      // Elements without updates go in as the same objects.
      return { ...page, elements: followConnections(page.elements, elements) };
    });
  }

  return {
    addElement: (element, pageIndex) => addElements([element], pageIndex),
    addElements,
    updateElement: (id, updates) => updateElements([{ id, updates }]),
    updateElements,
    deleteElements(ids) {
      // Locked elements and ids that aren't on the page drop out here, so the selection below
      // loses only what is really deleted.
      const gone = new Set(
        get()
          .currentPage()
          ?.elements.filter(({ id, locked }) => ids.includes(id) && !locked)
          .map(({ id }) => id),
      );
      if (gone.size === 0) return;
      editCurrent((page) => withoutElements(page, gone), {
        selectedElementIds: get().selectedElementIds.filter((id) => !gone.has(id)),
      });
    },
    duplicateElements(ids) {
      const page = get().currentPage();
      const found = page?.elements.filter(({ id }) => ids.includes(id));
      if (!found?.length) return;
      const { copies, idOf } = copyElements(found);
      // A copy of an element at 100, 50 lies at 120, 70. The copies then go through `addElements`,
      // which selects them in place of the originals.
      const moved = copies.map((copy) => ({ ...copy, x: copy.x + COPY_OFFSET, y: copy.y + COPY_OFFSET }));
      addElements(moved, get().currentPageIndex, copyAnimations(page!.animations, idOf));
    },

    addAnimation: (animation) =>
      editCurrent((page) => ({ ...page, animations: [...(page.animations ?? []), animation] })),
    updateAnimation: (id, updates) =>
      editCurrent((page) => {
        if (!page.animations?.some((each) => each.id === id)) return undefined;
        const animations = page.animations.map((each) => (each.id === id ? { ...each, ...updates } : each));
        return { ...page, animations };
      }),
    removeAnimation: (id) =>
      editCurrent((page) => {
        const animations = page.animations?.filter((each) => each.id !== id);
        // Equal lengths mean that no animation had this id. That holds for a page without
        // animations too, where both are undefined.
        return animations?.length === page.animations?.length ? undefined : withAnimations(page, animations);
      }),
    reorderAnimations: (from, to) =>
      editCurrent((page) => {
        const moved = page.animations?.[from];
        // An index outside the list, or a move onto itself, edits nothing.
        if (!moved || !page.animations?.[to] || from === to) return undefined;
        const place = to > from ? to - 1 : to;
        return { ...page, animations: page.animations.toSpliced(from, 1).toSpliced(place, 0, moved) };
      }),
  };
}

function withoutElements(page: SlidePage, gone: ReadonlySet<string>): SlidePage {
  // An animation goes with its element, or it would name one that the page no longer has.
  const animations = page.animations?.filter(({ elId }) => !gone.has(elId));
  return withAnimations({ ...page, elements: page.elements.filter(({ id }) => !gone.has(id)) }, animations);
}

function withAnimations(page: SlidePage, animations: SlidePage["animations"]): SlidePage {
  // The old list is taken out first, so that an empty or missing new one leaves a page without the
  // field, not with an empty list.
  const { animations: _before, ...rest } = page;
  return animations?.length ? { ...rest, animations } : rest;
}
