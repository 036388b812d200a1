/*
 * Binds the keyboard to the slide canvas in two ways: a table of shortcuts for the window, and a
 * keydown listener that starts writing when a letter is typed on a single selected text or shape.
 * Each shortcut carries a condition made from where the focus is, and mostly also from read-only
 * mode and the selection. Commands on the selection run through editInStep, while arrow keys
 * compute drafts and write them as a series. State is read from the store at the press, so a new
 * selection needs no new registration.
 */
import { useEffect } from "react";
import { flushSync } from "react-dom";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { middleOf, type Point } from "#protocol/slides/boxes.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { registerShortcuts, type Shortcut } from "#src/ui/shortcuts.ts";
import { addTyped } from "#src/ui/typedAhead.ts";
import { editInStep, goThroughSteps } from "../../store/editInStep.ts";
import { movable } from "../../store/layers.ts";
import type { SlideEditorActions } from "../../store/state.ts";
import { type CanvasTools, startWriting, writeDrafts } from "../canvasTools.ts";
import { type Drafts, movedBy, resizedInto, turnedBy } from "../geometry/drafts.ts";
import { needsRatio } from "../geometry/resize.ts";
import { heldBox } from "../gestures/resize.ts";
import { zoomedIn, zoomedOut } from "../zoom.ts";
import { isCanvasUsed, isWriting } from "./isCanvasUsed.ts";

const ARROWS: readonly [string, Point][] = [
  ["ArrowLeft", { x: -1, y: 0 }],
  ["ArrowRight", { x: 1, y: 0 }],
  ["ArrowUp", { x: 0, y: -1 }],
  ["ArrowDown", { x: 0, y: 1 }],
];
/**
 * Slide units for one press with Shift; without it a press counts 1.
 */
const FAR = 10;
const TURN = 15;

/** All that the canvas does by keys. Copying, cutting and pasting come as events of the clipboard. */
export function useCanvasKeys(tools: CanvasTools, isReadOnly: boolean): void {
  useEffect(() => registerShortcuts(canvasShortcuts(tools, isReadOnly)), [tools, isReadOnly]);
  useEffect(() => (isReadOnly ? undefined : writeByLetters(tools)), [tools, isReadOnly]);
}

/** Whoever types on a chosen text or shape writes there. */
function writeByLetters(tools: CanvasTools): Unsubscribe {
  const onKeyDown = (event: KeyboardEvent) => {
    const { currentPage, selectedElementIds: ids, editingElementId } = tools.deck.store.getState();
    const chosen = ids.length === 1 ? currentPage()?.elements.find(({ id }) => id === ids[0]) : undefined;
    // Other types, several elements or none end here, and the key goes on untouched.
    if (chosen?.type !== "text" && chosen?.type !== "shape") return;
    if (event.defaultPrevented || editingElementId !== null || !isLetter(event)) return;
    if (!isCanvasUsed(tools) || !isOnCanvas(tools)) return;
    // the letter, or what an input method makes of it, then goes into the editor by itself
    flushSync(() => startWriting(tools, chosen.id));
    // flushSync has rendered the editor before this keydown ends, so a focused one gets the
    // character through the browser's own input. If no field has the focus by now, the key is
    // handed to addTyped instead.
    if (!isWriting()) addTyped(event.key);
  };
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}

/** "Process" and "Dead" are letters of which more is to come. */
function isLetter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  // AltGr is often reported as Ctrl and Alt together, and on many layouts it writes signs such as
  // @ or {, so it doesn't count as a command.
  const isCommand = (ctrlKey || metaKey || altKey) && !event.getModifierState("AltGraph");
  // Named keys such as "Enter" or "F2" are longer than one character and fail here; "a" passes,
  // Space does not.
  return !isCommand && key !== " " && (key.length === 1 || key === "Process" || key === "Dead");
}

function canvasShortcuts(tools: CanvasTools, isReadOnly: boolean): Shortcut[] {
  const { store } = tools.deck;
  // Kept as a function, since the shortcuts outlive many changes of state and must read it afresh.
  const deck = store.getState;
  const isHere = () => !isReadOnly && isCanvasUsed(tools) && !isWriting();
  /** Who works within a table or crops a picture means that, not the element. */
  const canEdit = () => isHere() && deck().editingElementId === null;
  const isAnyChosen = () => deck().selectedElementIds.length > 0;
  const hasSelection = () => canEdit() && isAnyChosen();

  /** Makes what a key does one step to undo for each press. */
  const act = (
    id: string,
    keys: string | string[],
    run: (actions: SlideEditorActions, ids: readonly string[]) => void,
  ): Shortcut => ({
    id: `slides.${id}`,
    keys,
    isEnabled: hasSelection,
    run: () => editInStep(tools.deck, (actions) => run(actions, deck().selectedElementIds)),
  });
  const always = (id: string, keys: string | string[], run: () => void): Shortcut => ({
    id: `slides.${id}`,
    keys,
    // Checks neither read-only nor writing, so zooming works in both cases.
    isEnabled: () => isCanvasUsed(tools),
    run,
  });
  const back = (id: "undo" | "redo", keys: string | string[]): Shortcut => ({
    id: `slides.${id}`,
    keys,
    // a text that is being written has a history of its own, and lets the key pass at its end
    isEnabled: () => !isReadOnly && isCanvasUsed(tools) && !isInField(),
    run: () => goThroughSteps(tools.deck, id),
  });

  return [
    back("undo", "Mod+Z"),
    back("redo", ["Mod+Shift+Z", "Mod+Y"]),
    act("delete", ["Delete", "Backspace"], (actions, ids) => actions.deleteElements(ids)),
    act("duplicate", "Mod+D", (actions, ids) => actions.duplicateElements(ids)),
    act("group", "Mod+G", (actions, ids) => actions.groupElements(ids)),
    act("ungroup", "Mod+Shift+G", (actions, ids) => actions.ungroupElements(ids)),
    // with Shift, many keyboards write another sign
    act("front", ["Mod+Shift+]", "Mod+}"], (actions, ids) => actions.bringSelectionToFront(ids)),
    act("back", ["Mod+Shift+[", "Mod+{"], (actions, ids) => actions.sendSelectionToBack(ids)),
    act("forward", "Mod+]", (actions, ids) => actions.bringForwardSelection(ids)),
    act("backward", "Mod+[", (actions, ids) => actions.sendBackwardSelection(ids)),
    { id: "slides.selectAll", keys: "Mod+A", isEnabled: canEdit, run: () => deck().selectAll() },
    {
      id: "slides.clear",
      keys: "Escape",
      // Uses isHere rather than canEdit, so Escape can also clear the selection while an element
      // is being edited without a text field in focus.
      isEnabled: () => isHere() && isAnyChosen(),
      run: () => deck().clearSelection(),
    },
    {
      id: "slides.write",
      keys: ["Enter", "F2"],
      // Enter on a focused button of the editor must press that button, so the focus has to be on
      // the canvas itself or on the body.
      isEnabled: () => hasSelection() && deck().selectedElementIds.length === 1 && isOnCanvas(tools),
      run: () => startWriting(tools, deck().selectedElementIds[0]!),
    },
    always("zoomIn", ["Mod++", "Mod+="], () => deck().setZoom(zoomedIn(deck().zoom))),
    always("zoomOut", "Mod+-", () => deck().setZoom(zoomedOut(deck().zoom))),
    always("fit", "Mod+0", () => deck().zoomToFit()),
    ...ARROWS.flatMap(([key, way]) =>
      arrowShortcuts(tools, key, way).map((shortcut) => ({
        ...shortcut,
        // in a list or slider beside the canvas, arrows have their own meaning
        isEnabled: () => hasSelection() && isOnCanvas(tools),
      })),
    ),
  ];
}

/**
 * Unlike isWriting this leaves out contenteditable, so undo stays enabled there, while plain
 * inputs keep the browser's own.
 */
const isInField = () => document.activeElement?.closest("input, textarea, select") != null;

const isOnCanvas = ({ viewport }: CanvasTools) =>
  document.activeElement === viewport() || document.activeElement === document.body;

function arrowShortcuts(tools: CanvasTools, key: string, way: Point): Shortcut[] {
  const by = (length: number): Point => ({ x: way.x * length, y: way.y * length });
  const resize = (grown: Point) =>
    change(tools, (elements, ids) => {
      const held = elements.filter(({ id }) => ids.has(id));
      // change calls a draft only with at least one movable id, which the `!` here and in turn
      // relies on.
      const from = heldBox(held)!;
      // The side that the key changes stops at 1, however often it is pressed.
      const width = Math.max(1, from.width + grown.x);
      const height = Math.max(1, from.height + grown.y);
      const isEven = needsRatio(held);
      // The pressed axis gives the factor for both sides. With a ratio to keep, a 200 by 100 box
      // and Mod+Shift+ArrowRight give width 210, factor 1.05 and so 210 by 105; Mod+Shift+ArrowUp
      // gives height 90, factor 0.9 and so 180 by 90.
      const factor = grown.x === 0 ? height / from.height : width / from.width;
      const size = isEven ? { width: from.width * factor, height: from.height * factor } : { width, height };
      // The new box keeps x and y of `from`, so its right and bottom edges are the ones that move.
      return resizedInto(elements, ids, from, { ...from, ...size });
    });
  const turn = (degrees: number) =>
    change(tools, (elements, ids) => {
      const box = heldBox(elements.filter(({ id }) => ids.has(id)))!;
      return turnedBy(elements, ids, degrees, middleOf(box));
    });
  const move = (moved: Point) => change(tools, (elements, ids) => movedBy(elements, ids, moved));
  // Turning exists for left and right alone: way.x is -1 or 1 there, giving -15 or 15 degrees, and
  // 0 for up and down.
  return [
    { id: `slides.move${key}`, keys: key, run: () => move(by(1)) },
    { id: `slides.moveFar${key}`, keys: `Shift+${key}`, run: () => move(by(FAR)) },
    { id: `slides.resize${key}`, keys: `Mod+${key}`, run: () => resize(by(1)) },
    { id: `slides.resizeFar${key}`, keys: `Mod+Shift+${key}`, run: () => resize(by(FAR)) },
    ...(way.x === 0
      ? []
      : [{ id: `slides.turn${key}`, keys: `Alt+${key}`, isSure: true, run: () => turn(way.x * TURN) }]),
  ];
}

/** A series of presses is one step to undo. */
function change(
  tools: CanvasTools,
  draft: (elements: readonly SlideElement[], ids: ReadonlySet<string>) => Drafts,
): void {
  const { currentPage, selectedElementIds } = tools.deck.store.getState();
  const elements = currentPage()?.elements ?? [];
  // The draft still gets all elements of the page beside the movable ids; if no id is left,
  // nothing is written.
  const ids = movable(elements, new Set(selectedElementIds));
  if (ids.size > 0) writeDrafts(tools, elements, draft(elements, ids), { isSeries: true });
}
