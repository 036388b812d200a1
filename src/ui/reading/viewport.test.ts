import { expect, test } from "vitest";
import { createViewportController } from "./viewport.ts";

/** A box with contents of this height; the browser never lets it stand below their end. */
function openBox() {
  let [height, top] = [0, 0];
  const box = document.createElement("div");
  const place = (next: number) => (top = Math.max(0, Math.min(next, height - box.clientHeight)));
  Object.defineProperties(box, {
    clientHeight: { value: 500 },
    scrollHeight: { get: () => height },
    scrollTop: { get: () => top, set: place },
  });
  const grow = (next: number) => {
    height = next;
    place(top);
  };
  return { box, inner: box.appendChild(document.createElement("div")), grow };
}

test("rows that turn out shorter than was thought don't end the following, also when new words come at once", () => {
  const { box, inner, grow } = openBox();
  grow(10_000);
  const rows = [{ key: "a" }, { key: "b" }];
  const viewport = createViewportController(
    () => 64,
    () => undefined,
  );
  viewport.onDrawn(viewport.arrange(rows));
  const detach = viewport.attach(box, inner);
  expect(box.scrollTop).toBe(9_500);

  grow(9_000);
  viewport.onDrawn(viewport.arrange(rows));
  grow(9_200);
  viewport.onDrawn(viewport.arrange([...rows, { key: "c" }]));
  expect([viewport.isFollowing(), box.scrollTop]).toEqual([true, 8_700]);

  // somebody scrolls up
  box.scrollTop = 8_000;
  grow(9_400);
  viewport.onDrawn(viewport.arrange([...rows, { key: "c" }, { key: "d" }]));
  expect([viewport.isFollowing(), box.scrollTop]).toEqual([false, 8_000]);

  // so much is taken away that all the rest is in sight
  grow(400);
  viewport.onDrawn(viewport.arrange(rows));
  expect(viewport.isFollowing()).toBe(true);
  detach();
});

test("what a press opens stays in sight; no other press ends the following of new words", () => {
  const { box, inner, grow } = openBox();
  grow(1_000);
  const viewport = createViewportController(
    () => 64,
    () => undefined,
  );
  const detach = viewport.attach(box, inner);
  const [words, copy, more] = ["p", "button", "button"].map((name) =>
    inner.appendChild(document.createElement(name)),
  );
  const growAfterPress = (element: Element, height: number) => {
    viewport.onPress(element);
    if (element === more) element.ariaExpanded = "true";
    grow(height);
    viewport.onDrawn(viewport.arrange([{ key: "a" }]));
    return viewport.isFollowing();
  };
  expect(growAfterPress(words!, 1_200)).toBe(true);
  expect(growAfterPress(copy!, 1_300)).toBe(true);
  expect(growAfterPress(more!, 1_400)).toBe(false);
  detach();
});

test("words that somebody marks with the mouse stay under it; those that are left marked end nothing", () => {
  const { box, inner, grow } = openBox();
  document.body.append(box);
  grow(1_000);
  const viewport = createViewportController(
    () => 64,
    () => undefined,
  );
  const detach = viewport.attach(box, inner);
  inner.append("words");
  document.getSelection()!.selectAllChildren(inner);
  const growTo = (height: number) => {
    grow(height);
    viewport.onDrawn(viewport.arrange([{ key: "a" }]));
    return [viewport.isFollowing(), box.scrollTop];
  };
  expect(growTo(1_010)).toEqual([true, 510]);
  inner.dispatchEvent(new Event("pointerdown"));
  expect(growTo(1_020)).toEqual([false, 510]);
  window.dispatchEvent(new Event("pointerup"));
  viewport.followLatest();
  expect(growTo(1_030)).toEqual([true, 530]);
  detach();
  box.remove();
});

test("a jump arrives also while the list still moves", () => {
  const { box, inner, grow } = openBox();
  grow(9_000);
  const viewport = createViewportController(
    () => 4_500,
    () => undefined,
  );
  const rows = [{ key: "first" }, { key: "last" }];
  viewport.onDrawn(viewport.arrange(rows));
  const detach = viewport.attach(box, inner);
  const first = inner.appendChild(document.createElement("div"));
  first.dataset.messageEnterKey = "first";
  first.getBoundingClientRect = () => new DOMRect(0, -box.scrollTop, 100, 4_500);

  box.scrollTop = 8_000;
  box.dispatchEvent(new Event("scroll"));
  viewport.show("first", "", false);
  viewport.onDrawn(viewport.arrange(rows));
  expect(box.scrollTop).toBe(0);
  detach();
});
