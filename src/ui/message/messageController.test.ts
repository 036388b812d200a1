/*
 * Runs the message controller on a fake clock, so that closing, removal and default times can be
 * checked to the millisecond. Each test gets a new controller; the last one uses the page's shared
 * controller, because runWithLoadingMessage shows its messages there. Many checks depend on the
 * difference between getItems, which includes messages that are closing, and getVisibleItems,
 * which leaves them out.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getMessageController, MessageController, type MessageItem } from "./messageController.ts";
import { runWithLoadingMessage } from "./transport.ts";

let controller: MessageController;

beforeEach(() => {
  vi.useFakeTimers();
  controller = new MessageController();
});

afterEach(() => {
  // The page's controller outlives a test, so it is emptied here, while the fake clock that holds
  // its timers is still in place.
  getMessageController().reset();
  vi.useRealTimers();
});

const keys = (items: readonly MessageItem[]) => items.map((item) => item.key);

test("a key that is shown is replaced in its place, with every field, and starts its time again", () => {
  controller.open({ key: "a", content: "first", description: "more", duration: 1_000 });
  controller.open({ key: "b", duration: 0 });
  vi.advanceTimersByTime(900);
  controller.open({ key: "a", content: "second", duration: 1_000 });

  expect(keys(controller.getItems())).toEqual(["b", "a"]);
  // open builds a whole new item, so a description that is not given again is gone; update would
  // keep it.
  expect(controller.getItems()[1]).toMatchObject({ content: "second", description: undefined });
  // This makes 1,800 ms in all. The first timer would have ended at 1,000; the new one started at
  // 900 and ends at 1,900.
  vi.advanceTimersByTime(900);
  expect(keys(controller.getVisibleItems())).toEqual(["b", "a"]);
  vi.advanceTimersByTime(100);
  expect(keys(controller.getVisibleItems())).toEqual(["b"]);
});

test("a key opened again while it closes comes to the front and outlives the old removal", () => {
  controller.open({ key: "a", duration: 0 });
  controller.open({ key: "b", duration: 0 });
  controller.destroy("a");
  controller.open({ key: "a", duration: 0 });
  // A closing message does not count as shown, so "a" is put in front as a new one instead of
  // taking its old place.
  expect(keys(controller.getItems())).toEqual(["a", "b"]);

  // The removal begun by destroy still runs, but it takes out closed items only, and "a" is open
  // again.
  vi.runAllTimers();
  expect(keys(controller.getVisibleItems())).toEqual(["a", "b"]);
});

test("blank keys give way to fresh ones; others are kept to the letter", () => {
  expect(controller.open({ key: "  " }).key.trim()).not.toBe("");
  expect(controller.open({ key: " a " }).key).toBe(" a ");
});

test("an update keeps the time unless it says otherwise or changes the type", () => {
  // Taken from another controller, so the test does not repeat the default time as a number.
  const success = new MessageController().open({ type: "success" }).duration;
  controller.open({ key: "a", type: "loading", content: "Saving", description: "3 files" });
  vi.advanceTimersByTime(3_600_000);
  expect(controller.update({ key: "a", content: "Still saving" })?.duration).toBe(0);
  // A field given as undefined overwrites the old one, while a missing field stays. The new type
  // brings its own default time in place of the 0 of "loading".
  expect(controller.update({ key: "a", type: "success", description: undefined })).toMatchObject({
    content: "Still saving",
    description: undefined,
    duration: success,
  });
  vi.advanceTimersByTime(success);

  const listener = vi.fn();
  controller.subscribe(listener);
  listener.mockClear();
  // The message has just closed but stays in the list for its animation; update must treat it as
  // gone.
  expect(controller.update({ key: "a", content: "Too late" })).toBeUndefined();
  expect(controller.update({ key: "unknown", content: "Nobody" })).toBeUndefined();
  expect(listener).not.toHaveBeenCalled();
});

test("whoever may undo something has time to", () => {
  const action = { label: "Undo", onClick: () => undefined };
  controller.open({ key: "a", type: "success", action });
  controller.open({ key: "b", type: "success" });
  // The usual 3,000 ms for a success become 8,000 with an action, so after 7,000 "b" has closed
  // and "a" has not.
  vi.advanceTimersByTime(7_000);
  expect(keys(controller.getVisibleItems())).toEqual(["a"]);
  controller.open({ key: "c", type: "success", action, duration: 1_000 });
  // A duration that is given wins over the longer time for actions, so "c" closes after its 1,000
  // ms, just as "a" reaches 8,000.
  vi.advanceTimersByTime(1_000);
  expect(controller.getVisibleItems()).toEqual([]);
});

test("listeners hear each change once, with a list of their own to keep", () => {
  const lists: (readonly MessageItem[])[] = [];
  const unsubscribe = controller.subscribe((items) => lists.push(items));
  controller.destroy();
  controller.open({ key: "a" });
  controller.destroy("a");
  controller.destroy("a");
  controller.destroy();
  vi.runAllTimers();
  unsubscribe();
  controller.open({ key: "b" });

  // In order: the call at subscribing, the opening, the closing and the removal. Calls of destroy
  // that find nothing open stay silent, and "b" comes after the unsubscribing. The earlier lists
  // still hold their old values because the controller replaces its list and items instead of
  // changing them.
  expect(lists.map((items) => items.map((item) => item.open))).toEqual([[], [true], [false], []]);
});

test("a failing listener fails neither the caller nor the others", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const other = vi.fn();
  controller.subscribe(() => {
    throw new Error("broken");
  });
  controller.subscribe(other);
  controller.open({ key: "a" });
  // Once at subscribing and once at the opening, although the listener before it throws each time.
  expect(other).toHaveBeenCalledTimes(2);
  expect(log).toHaveBeenCalled();
});

test("too many messages drop the oldest at once, and a reset leaves nothing to come", () => {
  for (let n = 0; n < 50; n++) controller.open({ key: `${n}` });
  const shown = keys(controller.getItems());
  expect(shown[0]).toBe("49");
  expect(shown.length).toBeLessThan(10);
  // Messages beyond the capacity leave the list without a closing phase, so everything still
  // listed is open.
  expect(controller.getVisibleItems()).toHaveLength(shown.length);

  controller.destroy();
  controller.reset();
  const listener = vi.fn();
  controller.subscribe(listener);
  vi.runAllTimers();
  // The one call is that at subscribing; a removal timer left over from destroy would have made a
  // second.
  expect(listener).toHaveBeenCalledTimes(1);
});

// Values of 0 or less set no timer, nor does 2 ** 31, which is one more than the longest delay a
// timer can take.
test.each([0, -1, Infinity, 2 ** 31])("a duration of %d keeps the message", (duration) => {
  controller.open({ key: "a", duration });
  vi.advanceTimersByTime(24 * 3_600_000);
  expect(controller.getVisibleItems()).toHaveLength(1);
});

test("work is followed by one message, and ends as it would alone", async () => {
  const shown = () =>
    getMessageController()
      .getItems()
      .map(({ type, content }) => ({ type, content }));
  const texts = {
    loading: "Saving",
    success: (count: number) => `${count} saved`,
    error: (failure: unknown) => (failure as Error).message,
  };
  const work = runWithLoadingMessage(() => Promise.resolve(3), texts);
  // Checked before the await: the loading message must be there as soon as the work has begun.
  expect(shown()).toEqual([{ type: "loading", content: "Saving" }]);
  expect(await work).toBe(3);
  expect(shown()).toEqual([{ type: "success", content: "3 saved" }]);

  const failure = new Error("disk full");
  await expect(runWithLoadingMessage(Promise.reject(failure), texts)).rejects.toBe(failure);
  // New messages go to the front, so this is the second run's, even while the first one's is still
  // listed.
  expect(shown()[0]).toEqual({ type: "error", content: "disk full" });
});
