/*
 * Checks how cells break and cut text, read colours, derive font sizes and answer presses. A
 * stubbed canvas context gives characters fixed widths, so the expected breaks and press positions
 * can be worked out by hand. Presses go through the renderer's own onClick, and what it hands to
 * its callback is collected and compared.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { canvasTheme } from "../engine/theme.ts";
import type { CellAction, CellPointer, GridCell } from "../engine/types.ts";
import { resolveColour, tintForTheme } from "./colours.ts";
import { rendererForKind } from "./renderers.ts";
import { clipText, forgetTextWidths, wrapText } from "./text.ts";

/** Measures text for the tests: each character is 10 wide, a sign of Chinese 20. */
beforeEach(() => {
  forgetTextWidths();
  // Counts what a reader sees as one character, so a family emoji is measured once. The pattern
  // has no u flag and looks at code units; the surrogates of an emoji lie in its range, which
  // makes an emoji 20 wide.
  const measureText = (text: string) => ({
    width: Array.from(new Intl.Segmenter().segment(text)).reduce(
      (width, { segment }) => width + (/[\u3000-\uffef]/.test(segment) ? 20 : 10),
      0,
    ),
  });
  const context = { measureText } as unknown as CanvasRenderingContext2D;
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(context as never);
});

describe("texts", () => {
  const wrapped = (text: string, width: number, lines = Infinity) =>
    wrapText("13px Test", text, width, lines).lines.map((line) => line.text);

  // At 80 wide, "one two " fits with its space, and "one t..." is the same eight characters. Four
  // Chinese signs would fit too, but the full stop must not begin a line, so the sign before it
  // moves down with it.
  it.each([
    ["one two three", 80, Infinity, ["one two ", "three"]],
    ["one two", 30, Infinity, ["one", "two"]],
    ["unbreakable", 50, Infinity, ["unbre", "akabl", "e"]],
    ["first\nsecond", 200, Infinity, ["first", "second"]],
    ["first\nsecond", 200, 1, ["first..."]],
    ["one two three", 80, 1, ["one t..."]],
    ["客户张伟。好", 80, Infinity, ["客户张", "伟。好"]],
    ["", 80, Infinity, []],
  ])("%j in a room of %i and %d lines", (text, width, lines, expected) => {
    expect(wrapped(text, width, lines)).toEqual(expected);
  });

  it("never cut an emoji in half", () => {
    // One emoji and the dots take 20 + 30 = 50; a second emoji would make 70.
    expect(wrapped("👩‍👩‍👧‍👦👩‍👩‍👧‍👦👩‍👩‍👧‍👦👩‍👩‍👧‍👦👩‍👩‍👧‍👦", 60, 1)).toEqual(["👩‍👩‍👧‍👦..."]);
  });

  it("look at no more than anybody reads", () => {
    // A line holds 100 letters, so 20 lines show 2000 of them although the number of lines is
    // unlimited. Below, the single x moves each pair of surrogates to an odd index, where a cut
    // after an even number of code units would split one.
    const lines = wrapped("x".repeat(100_000), 1000);
    expect(lines).toHaveLength(20);
    expect(lines.at(-1)).toMatch(/^x+\.\.\.$/);
    expect(wrapped(`x${"👋".repeat(1500)}`, 1e6)[0]?.isWellFormed()).toBe(true);
  });

  it("begin at the side of their script", () => {
    // Digits have no direction of their own, so the first letter decides.
    expect(clipText("13px Test", "12 تجربة", 200).isRightToLeft).toBe(true);
    expect(clipText("13px Test", "Test تجربة", 200).isRightToLeft).toBe(false);
  });
});

describe("colours", () => {
  it.each([
    ["#FFF", { r: 255, g: 255, b: 255 }],
    ["#0af", { r: 0, g: 170, b: 255 }],
    ["#ffff", undefined],
    ["ffffff", undefined],
    ["rgba(10, 20, 30, 0.5)", { r: 10, g: 20, b: 30 }],
    ["rgb(300, -5, 12.6)", { r: 255, g: 0, b: 13 }],
    ["red", { r: 217, g: 10, b: 25 }],
    ["transparent", undefined],
  ])("%s", (color, expected) => expect(resolveColour(color)).toEqual(expected));

  it("are made legible on light and dark pages", () => {
    expect([tintForTheme("red", "light"), tintForTheme("red", "dark"), tintForTheme("?", "dark")]).toEqual([
      "#77060e",
      "#e6606a",
      "?",
    ]);
  });
});

describe("the font of a table", () => {
  // 25 comes out as 20 and 9 as 10 in the middle size, 12.6 is rounded to 13, and an empty setting
  // gives 12.
  it.each([
    ["25", [18, 20, 21]],
    ["9", [10, 10, 11]],
    ["12.6px", [11, 13, 14]],
    ["", [10, 12, 13]],
  ])("of %j px", (size, expected) => {
    const theme = canvasTheme("light", (name) => (name === "--table-font-size" ? size : ""));
    expect([theme.fontSizeXXS, theme.fontSizeXS, theme.fontSizeSM]).toEqual(expected);
  });
});

describe("a press in a cell", () => {
  const theme = canvasTheme("light", () => "");
  function press(cell: GridCell, x: number, y = 16, changes: Partial<CellPointer> = {}): CellAction[] {
    const actions: CellAction[] = [];
    const pointer: CellPointer = {
      width: 200,
      height: 32,
      theme,
      isActive: true,
      activeCellBound: {
        columnIndex: 0,
        rowIndex: 0,
        width: 200,
        height: 32,
        totalHeight: 32,
        scrollTop: 0,
        scrollEnable: false,
      },
      hoverCellPosition: { x, y },
      ...changes,
    };
    rendererForKind(cell.type).onClick?.(cell, pointer, (action) => actions.push(action));
    return actions;
  }
  const select = (data: string[], more: object = {}): GridCell => ({
    type: "Select",
    data,
    displayData: data,
    isEditingOnClick: true,
    ...more,
  });

  it("takes a choice away by its sign, and opens the list everywhere else", () => {
    // 8 + 7 to the words, 20 of them, 4 and 12 for the sign
    expect(press(select(["ab", "cd"]), 45)).toEqual([{ type: "Update", data: ["cd"] }]);
    // The last choice taken away leaves null, not an empty list.
    expect(press(select(["ab"]), 45)).toEqual([{ type: "Update", data: null }]);
    expect(press(select(["ab"]), 190)).toEqual([{ type: "ToggleEditing" }]);
    expect(press(select(["ab"]), 45, 16, { isActive: false })).toEqual([]);
    expect(press(select(["ab"], { readonly: true }), 45)).toEqual([]);
  });

  it("finds the choice that a long cell was scrolled to", () => {
    const names = Array.from({ length: 30 }, (_, index) => `a choice of ${index + 10}`);
    const bound = {
      columnIndex: 0,
      rowIndex: 0,
      width: 200,
      height: 204,
      totalHeight: 728,
      scrollEnable: true,
    };
    // Each name is 14 characters, 140 wide, so a line holds one chip. The press at 16 with 240
    // scrolled away lands at 256, on the chip with index 10.
    const at = { activeCellBound: { ...bound, scrollTop: 240 } };
    const [action] = press(select(names), 175, 16, at);
    expect(action).toEqual({ type: "Update", data: names.filter((_, index) => index !== 10) });
  });

  it("ticks and rates where it stands", () => {
    const tick: GridCell = { type: "Boolean", data: false };
    expect(press(tick, 100)).toEqual([{ type: "Update", data: true }]);
    expect(press(tick, 20)).toEqual([]);
    expect(press({ ...tick, readonly: true }, 100)).toEqual([]);
    const rating: GridCell = { type: "Rating", data: 3, icon: "star", max: 5 };
    // The signs are 18 apart from 8 on: 85 is on the fifth. The next press, at 49, is on the
    // third, which is the present rating and so clears it.
    expect(press(rating, 8 + 18 * 4 + 5)).toEqual([{ type: "Update", data: 5 }]);
    expect(press(rating, 8 + 18 * 2 + 5)).toEqual([{ type: "Update", data: null }]);
    expect(press(rating, 150)).toEqual([]);
  });

  it("opens an address by its words alone", () => {
    const link: GridCell = { type: "Text", data: "a.example", displayData: "a.example", isLink: true };
    expect(press(link, 50)).toEqual([{ type: "Preview", data: "a.example" }]);
    expect(press(link, 150)).toEqual([]);
    expect(press({ ...link, isLink: false }, 50)).toEqual([]);
  });
});
