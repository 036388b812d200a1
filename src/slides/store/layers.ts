/*
 * Changes the stacking, visibility, locking and grouping of the current page's elements. The order
 * of the list is the stacking, with the last element in front. Most actions widen the given ids
 * with `wholeGroups`, those that move or regroup then drop what is locked with `movable`, and the
 * new list goes to `setElements`, which edits the page only if something differs.
 */
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import type { SlideEditorActions, StoreTools } from "./state.ts";

type LayerActions = Pick<
  SlideEditorActions,
  | "bringForward"
  | "sendBackward"
  | "bringToFront"
  | "sendToBack"
  | "bringForwardSelection"
  | "sendBackwardSelection"
  | "bringSelectionToFront"
  | "sendSelectionToBack"
  | "toggleVisibility"
  | "setVisibility"
  | "toggleLock"
  | "setLocked"
  | "setGroupName"
  | "reorderElements"
  | "groupElements"
  | "ungroupElements"
>;

export function layerActions({ get, editPage }: StoreTools): LayerActions {
  const elementsNow = () => get().currentPage()?.elements ?? [];

  function setElements(elements: SlideElement[], selectedElementIds = get().selectedElementIds) {
    // Compares object by object, so a function that changes nothing has to return the element
    // itself, not a copy. The lists made here only reorder or replace elements, so the lengths
    // agree. Where nothing differs, the selection isn't set either.
    if (elements.some((element, at) => element !== elementsNow()[at]))
      editPage(get().currentPageIndex, (page) => ({ ...page, elements }), { selectedElementIds });
  }

  const move = (ids: readonly string[], arrange: typeof forward) => {
    // The selection afterwards covers the whole groups, even members that a lock kept in place.
    const [wide, before] = [wholeGroups(elementsNow(), ids), elementsNow()];
    const elements = arrange(before, movable(before, wide));
    setElements(elements, idsIn(elements, wide));
  };

  const change = (ids: ReadonlySet<string>, update: (element: SlideElement) => SlideElement) =>
    elementsNow().map((element) => (ids.has(element.id) ? update(element) : element));

  function setVisibility(ids: ReadonlySet<string>, visible: boolean) {
    const elements = change(ids, (element) => {
      if ((element.visible !== false) === visible) return element;
      // Shown is the absence of the field, and only hidden elements carry `visible: false`. Hidden
      // ones also leave the selection below.
      const { visible: _before, ...shown } = element;
      return (visible ? shown : { ...shown, visible: false }) as SlideElement;
    });
    setElements(
      elements,
      visible ? get().selectedElementIds : get().selectedElementIds.filter((id) => !ids.has(id)),
    );
  }

  // Doesn't ask `movable`, since a locked element could then never be unlocked.
  const setLocked = (ids: ReadonlySet<string>, locked: boolean) =>
    setElements(change(ids, (element) => (element.locked === locked ? element : { ...element, locked })));

  const bringForwardSelection = (ids: readonly string[]) => move(ids, forward);
  // Turns the list over, so that a step forward is a step back: for c in [a, b, c], [c, b, a]
  // becomes [b, c, a], and turned again [a, c, b].
  const sendBackwardSelection = (ids: readonly string[]) =>
    move(ids, (elements, moved) => forward(elements.toReversed(), moved).toReversed());
  const bringSelectionToFront = (ids: readonly string[]) => move(ids, toFront);
  const sendSelectionToBack = (ids: readonly string[]) =>
    move(ids, (elements, moved) => [
      ...elements.filter(({ id }) => moved.has(id)),
      ...elements.filter(({ id }) => !moved.has(id)),
    ]);
  const isOnly = (id: string) => elementsNow().find((element) => element.id === id);

  return {
    bringForward: (id) => bringForwardSelection([id]),
    sendBackward: (id) => sendBackwardSelection([id]),
    bringToFront: (id) => bringSelectionToFront([id]),
    sendToBack: (id) => sendSelectionToBack([id]),
    bringForwardSelection,
    sendBackwardSelection,
    bringSelectionToFront,
    sendSelectionToBack,

    // Toggles this element alone, even in a group, while `setVisibility` below takes whole groups.
    // An unknown id changes nothing.
    toggleVisibility: (id) => setVisibility(new Set([id]), isOnly(id)?.visible === false),
    setVisibility: (ids, visible) => setVisibility(wholeGroups(elementsNow(), ids), visible),
    toggleLock: (id) => setLocked(new Set([id]), !isOnly(id)?.locked),
    setLocked: (ids, locked) => setLocked(wholeGroups(elementsNow(), ids), locked),
    setGroupName(ids, name) {
      const groupName = name.trim();
      const elements = change(wholeGroups(elementsNow(), ids), (element) => {
        // A missing name and an empty one count as the same; an empty name takes the field away.
        if ((element.groupName ?? "") === groupName) return element;
        const { groupName: _before, ...unnamed } = element;
        return (groupName ? { ...unnamed, groupName } : unnamed) as SlideElement;
      });
      setElements(elements);
    },

    reorderElements(from, to) {
      const element = elementsNow()[from];
      if (!element || !elementsNow()[to]) return;
      const block = movable(elementsNow(), wholeGroups(elementsNow(), [element.id]));
      if (block.size === 0) return;
      const others = elementsNow().filter(({ id }) => !block.has(id));
      // `to` counts in the list without the block: in [a, b, c, d], 0 to 2 gives [b, c, a, d].
      // With a and b grouped, 0 to 3 lies past the end of [c, d], and the block goes last.
      setElements(others.toSpliced(to, 0, ...elementsNow().filter(({ id }) => block.has(id))));
    },

    groupElements(ids) {
      // Groups that are touched come in whole and merge into the new one, and their names are
      // dropped.
      const members = movable(elementsNow(), wholeGroups(elementsNow(), ids));
      if (members.size < 2) return;
      const groupId = createElementId();
      const elements = change(
        members,
        ({ groupName: _before, ...element }) => ({ ...element, groupId }) as SlideElement,
      );
      // a group lies in one piece, where its topmost member was
      const top = elements.findLastIndex(({ id }) => members.has(id));
      // With a and c of [a, b, c, d], top is 2, and the result is [b, a, c, d].
      const above = elements.slice(top + 1);
      const beneath = elements.slice(0, top + 1).filter(({ id }) => !members.has(id));
      const gathered = [...beneath, ...elements.filter(({ id }) => members.has(id)), ...above];
      setElements(gathered, idsIn(gathered, members));
    },
    ungroupElements(ids) {
      const members = movable(elementsNow(), wholeGroups(elementsNow(), ids));
      // Without this check, elements in no group would be replaced by equal copies, and that would
      // count as an edit.
      if (!elementsNow().some(({ id, groupId }) => members.has(id) && groupId)) return;
      const elements = change(members, (element) => {
        const { groupId: _group, groupName: _name, ...single } = element;
        return single as SlideElement;
      });
      setElements(elements, idsIn(elements, members));
    },
  };
}

const idsIn = (elements: readonly SlideElement[], ids: ReadonlySet<string>) =>
  elements.filter(({ id }) => ids.has(id)).map(({ id }) => id);

/** These elements, and all others of their groups. */
export function wholeGroups(elements: readonly SlideElement[], ids: readonly string[]): Set<string> {
  // First the groups that the ids touch, then all their members. Ids that aren't on the page drop
  // out.
  const groups = new Set(
    elements.filter(({ id, groupId }) => groupId && ids.includes(id)).map(({ groupId }) => groupId),
  );
  return new Set(
    elements
      .filter(({ id, groupId }) => ids.includes(id) || (groupId && groups.has(groupId)))
      .map(({ id }) => id),
  );
}

/** The elements that can be moved: a group of which one member is locked stays where it is. */
export function movable(elements: readonly SlideElement[], ids: ReadonlySet<string>): Set<string> {
  // The key is the group, or the element's own id outside groups, so one locked member holds its
  // whole group.
  const fixed = new Set(elements.filter(({ locked }) => locked).map(({ id, groupId }) => groupId ?? id));
  return new Set(
    elements.filter(({ id, groupId }) => ids.has(id) && !fixed.has(groupId ?? id)).map(({ id }) => id),
  );
}

/** Brings elements one step forward: each changes places with the next one above that doesn't move. */
function forward(elements: readonly SlideElement[], moved: ReadonlySet<string>): SlideElement[] {
  const arranged = [...elements];
  // Goes from the top down, so that each element moves one place at most: a and b of [a, b, c]
  // give [a, c, b] and then [c, a, b]. From the bottom up, one element would be carried all the
  // way to the front.
  for (let at = arranged.length - 2; at >= 0; at--) {
    const [lower, upper] = [arranged[at]!, arranged[at + 1]!];
    if (moved.has(lower.id) && !moved.has(upper.id)) [arranged[at], arranged[at + 1]] = [upper, lower];
  }
  return arranged;
}

const toFront = (elements: readonly SlideElement[], moved: ReadonlySet<string>) => [
  ...elements.filter(({ id }) => !moved.has(id)),
  ...elements.filter(({ id }) => moved.has(id)),
];
