/*
 * Runs the show's logic on plain values, without rendering a component. The first group walks
 * through small decks: each step takes the pages and a place and returns the next place, which is
 * fed into the step after it. The other cases check how the effects of a click are timed, which
 * motion an element or a page gets, and which page a link finds.
 */
import { describe, expect, it, vi } from "vitest";
import type { SlideAnimation, SlidePage } from "#protocol/slides/model.ts";
import { resolveElementAnimation } from "./elementAnimation.ts";
import {
  followOn,
  goBack,
  goOn,
  goTo,
  goToEnd,
  hiddenAfter,
  lengthOfMoment,
  type ShowPlace,
  startShow,
} from "./flow.ts";
import { resolvePageTarget } from "./pageTarget.ts";
import { getPageTransitionStyle } from "./pageTransition.ts";
import { playOrder } from "./playOrder.ts";

/**
 * One animation in short form; without `ms` it lasts 100 milliseconds.
 */
type Effect = [elId: string, type: SlideAnimation["type"], trigger: SlideAnimation["trigger"], ms?: number];

/**
 * A page holds the elements a, b and c, so an effect on another id has nothing to move. `more` is
 * spread last and wins over the fields before it.
 */
const page = (id: string, effects: Effect[] = [], more: Partial<SlidePage> = {}): SlidePage => ({
  id,
  elements: ["a", "b", "c"].map((element) => ({ id: element }) as SlidePage["elements"][number]),
  animations: effects.map(([elId, type, trigger, duration = 100], at) => ({
    id: `${at}`,
    elId,
    type,
    effect: "fadeIn",
    duration,
    trigger,
  })),
  ...more,
});

/**
 * Writes a place as page id, number of begun steps and moment, such as "p1 playing".
 */
const tell = ({ pageId, begun, moment }: ShowPlace) => `${pageId}${begun} ${moment}`;

describe("a show", () => {
  it("brings things in click by click, and takes each click back", () => {
    const pages = [
      page("p", [
        ["a", "in", "click"],
        ["b", "in", "meantime", 300],
        ["c", "in", "auto"],
        ["a", "out", "click"],
        ["gone", "in", "click"],
      ]),
      page("q"),
    ];
    let place = startShow(pages);
    // Each call also moves `place` on, so the expectations below depend on their order.
    const then = (step: typeof goOn) => tell((place = step(pages, place)));
    expect(tell(place)).toBe("p0 still");
    expect(then(goOn)).toBe("p1 playing");
    // a takes the default 100 and b, which begins with it, 300: the step lasts as long as its
    // longest effect.
    expect(lengthOfMoment(pages, place)).toBe(300);
    expect(then(followOn)).toBe("p2 playing");
    expect(then(followOn)).toBe("p2 still");
    // a press while something moves ends that, with what would have followed
    expect(then(goBack)).toBe("p0 still");
    // The step back undid the whole click, the automatic c as well, so going on starts again with
    // a and b.
    expect(then(goOn)).toBe("p1 playing");
    // A press during the first step doesn't wait for c: both steps of the click count as begun and
    // nothing moves any more.
    expect(then(goOn)).toBe("p2 still");
    expect(then(goOn)).toBe("p3 playing");
    expect(then(goOn)).toBe("p3 still");
    // The effect on "gone" has no element on the page, so it costs no click: after three steps the
    // next press turns the page.
    expect(then(goOn)).toBe("q0 still");
    expect(then(goOn)).toBe("q0 ended");
    expect(then(goOn)).toBe("q0 ended");
    expect(then(goBack)).toBe("q0 still");
    // Going back to an earlier page finds it as it was left, with its three steps done, not at its
    // beginning.
    expect(then(goBack)).toBe("p3 still");
  });

  it("waits for a page that comes in, then begins by itself what waits for no click", () => {
    const pages = [page("p"), page("q", [["a", "in", "auto"]], { turningMode: "slideX" })];
    const turning = goOn(pages, startShow(pages));
    expect(turning).toMatchObject({
      pageId: "q",
      moment: "turning",
      leaving: { pageId: "p", begun: 0 },
      direction: "next",
    });
    // The first effect of q is "auto", so the end of the page change starts step 1 without a
    // press.
    expect(followOn(pages, turning)).toMatchObject({ begun: 1, moment: "playing" });
    // nothing is left to take back there
    expect(tell(goBack(pages, followOn(pages, turning)))).toBe("p0 still");
  });

  it("passes over hidden pages, unless somebody goes there", () => {
    const hidden = { slideType: "hidden" };
    const pages = [page("p", [], hidden), page("q"), page("r", [], hidden), page("s"), page("t", [], hidden)];
    const start = startShow(pages);
    expect(start.pageId).toBe("q");
    // With only a hidden page before it, the very same object comes back, which React takes as no
    // change of state.
    expect(goBack(pages, start)).toBe(start);
    expect(goOn(pages, start).pageId).toBe("s");
    expect(goTo(pages, start, 2).pageId).toBe("r");
    // The hidden p and t lie outermost, so the ends of the show are q and s.
    expect((["first", "last"] as const).map((end) => goToEnd(pages, start, end).pageId)).toEqual(["q", "s"]);
    expect(startShow(pages, 0).pageId).toBe("p");
  });

  it("goes on where a page was that somebody has deleted", () => {
    const pages = [page("p"), page("q"), page("r")];
    const place = goOn(pages, startShow(pages));
    // The place still names q, which this list lacks; the step back counts from where q stood.
    expect(tell(goBack([pages[0]!, pages[2]!], place))).toBe("p0 still");
    expect(goOn([], place).moment).toBe("ended");
  });

  it("hides what is still to come and what has left", () => {
    const shown = page("p", [
      ["a", "in", "click"],
      ["b", "out", "click"],
      ["c", "attention", "click"],
      ["a", "out", "click"],
    ]);
    // At 0 only a is hidden, because its first effect brings it in. Step 2 hides b, the attention
    // of step 3 changes nothing, and step 4 hides a again. The letters stand in the order of the
    // set.
    expect([0, 1, 2, 3, 4].map((begun) => [...hiddenAfter(shown, begun)].join(""))).toEqual([
      "a",
      "",
      "b",
      "b",
      "ba",
    ]);
  });
});

// The first effect opens a click of its own although its trigger is "auto". The 50 runs within the
// 100, so the next effect begins at 100 and the one after it at 100 + 70 = 170. A click counts
// from 0 again.
it("times the effects of a click by those before them", () => {
  const effects = [
    { trigger: "auto", length: 100 },
    { trigger: "meantime", length: 50 },
    { trigger: "auto", length: 70 },
    { trigger: "auto", length: 10 },
    { trigger: "click", length: 20 },
  ] as const;
  const clicks = playOrder(effects, ({ length }) => length);
  expect(clicks.map((steps) => steps.map(({ offset, length }) => [offset, length]))).toEqual([
    [
      [0, 100],
      [100, 70],
      [170, 10],
    ],
    [[0, 20]],
  ]);
});

// Only the listed fields are compared. The third row shows that the motion follows the effect's
// name: "backInLeft" moves in even where the type is "out".
it.each([
  ["in", "fadeInLeft", { animationName: "kivslide-fadeMoveIn", vars: { "--ts-x": "-24%", "--ts-y": "0%" } }],
  ["out", "slideOutDown", { animationName: "kivslide-slideMoveOut", vars: { "--ts-y": "100%" } }],
  ["out", "backInLeft", { animationName: "kivslide-zoomMoveIn", vars: { "--ts-x": "-36%" } }],
  ["in", "rotateInUpRight", { transformOrigin: "right top", vars: { "--ts-rotate-from": "-90deg" } }],
  ["out", "rotateOut", { vars: { "--ts-rotate-from": "0deg", "--ts-rotate-to": "180deg" } }],
  ["in", "flipInY", { animationName: "kivslide-flipInY" }],
  ["in", "flipInX", { animationName: "kivslide-flipInX" }],
  ["attention", "shakeX", { animationName: "kivslide-attentionShakeX" }],
] as const)("moves an element %s by %s", (type, effect, expected) => {
  expect(resolveElementAnimation({ type, effect })).toMatchObject(expected);
});

it("plays the plainest effect in place of an unknown one, and says so", () => {
  // Silences the warnings and counts them, one for each unknown name.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const names = [
    resolveElementAnimation({ type: "attention", effect: "spin" }),
    resolveElementAnimation({ type: "out", effect: "dissolve" }),
  ].map(({ animationName }) => animationName);
  expect(names).toEqual(["kivslide-attentionPulse", "kivslide-fadeMoveOut"]);
  expect(warn).toHaveBeenCalledTimes(2);
  // The console is shared, so later cases in this file would stay silent without this.
  warn.mockRestore();
});

it("moves both pages the same way, and back again", () => {
  const sides = (["next", "prev"] as const).flatMap((direction) =>
    (["enter", "leave"] as const).map((phase) => {
      // The cast lets the test read custom properties, which the style type doesn't know.
      const style = getPageTransitionStyle("slideX", direction, phase) as Record<string, unknown>;
      return [style["--slide-from"], style["--slide-to"]];
    }),
  );
  // In the order next enter, next leave, prev enter, prev leave. Both pages travel one full width
  // in the same direction, so they stay side by side.
  expect(sides).toEqual([
    ["100%", "0%"],
    ["0%", "-100%"],
    ["-100%", "0%"],
    ["0%", "100%"],
  ]);
  // A page without a turning mode gets no keyframes.
  expect(getPageTransitionStyle(undefined, "next", "enter").animation).toBeUndefined();
});

// An exact id wins over the normalized one, and that over the number: "3" finds the page called
// "3" before "page-3", and the third page only when neither exists. Page 4 of three is no page,
// and a blank reference names none.
it.each([
  ["slide3.xml", ["x", "y", "z"], 2],
  ["page-4", ["x", "y", "z"], undefined],
  ["3", ["x", "y", "z"], 2],
  ["3", ["page-3", "y", "z"], 0],
  ["3", ["x", "3", "page-3"], 1],
  [" ", ["x"], undefined],
])("finds the page %j among %j", (reference, ids, index) => {
  expect(
    resolvePageTarget(
      reference,
      ids.map((id) => ({ id })),
    ),
  ).toBe(index);
});
