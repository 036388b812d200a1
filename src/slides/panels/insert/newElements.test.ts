/*
 * Checks the makers of new slide elements against the deck's own reading of stored pages. The
 * cases share one deck, read from an empty record. They cover where elements land, whether a
 * stored page gives them back as they were made, and whether ink turns light on a dark page.
 */
import { expect, it } from "vitest";
import { CHART_TYPES, type SlideElement } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { projectPageToSlidePage, projectToPresentation } from "#protocol/slides/record.ts";
import { chartStartingData } from "./chartStart.ts";
import { LINE_PRESETS } from "./lines.ts";
import {
  createChartElement,
  createLineElement,
  createTableElement,
  createTextElement,
  deckOnPage,
  lightInkOf,
  placeFor,
} from "./newElements.ts";

const deck = projectToPresentation({});

it("puts one thing after the other where it can be seen", () => {
  const others: SlideElement[] = [];
  for (const size of [100, 60, 60]) {
    const element = createTableElement(1, 1, { width: size, height: size });
    others.push({ ...element, ...placeFor(element, deck, others) });
  }
  // The deck's middle is (640, 360), so the square of 100 has its corner at 590 and 310. The
  // second square finds that middle taken and moves to (660, 380); the third finds both taken and
  // moves to (680, 400).
  expect(others.map(({ x, y }) => [x, y])).toEqual([
    [590, 310],
    [630, 350],
    [650, 370],
  ]);
});

it("makes nothing that the deck would have to put right", () => {
  const lines = Object.values(LINE_PRESETS).flat();
  const charts = CHART_TYPES.map((type) => createChartElement(type, chartStartingData(type, String), deck));
  // Lines are normalized before the comparison and charts are not, so a chart must leave its maker
  // just as the deck would store it.
  const made = [...lines.map((preset) => normalizeSlideElement(createLineElement(preset, deck))), ...charts];
  const stored = projectToPresentation({
    pages: [{ id: "1", elements: [...made, createTableElement()] }] as never,
  });
  expect(stored.pages[0]!.elements.slice(0, -1)).toEqual(made);
  expect(stored.pages[0]!.elements.at(-1)).toMatchObject({
    width: 360,
    height: 108,
    colWidths: [1 / 3, 1 / 3, 1 / 3],
  });
});

it("writes light on a dark page", () => {
  const page = projectPageToSlidePage({ background: { type: "color", value: "#101828" } });
  const here = deckOnPage(deck, page);
  expect(createTextElement("Hello", here).defaultColor).toBe("#ffffff");
  expect(createChartElement("bar", chartStartingData("bar", String), here).textColor).toBe("#ffffff");
  expect(lightInkOf(deck.theme)).toBeUndefined();
});
