/*
 * Checks that `mayCloseFiles` asks once, and just about unsaved files whose last open places
 * close. One holder, registered for all tests, answers from `places`; three files are reported as
 * unsaved before each test.
 */
import { beforeEach, expect, test } from "vitest";
import { dirtyExitConfirmStore, resolveDirtyExitConfirm } from "#src/shell/dirtyExitConfirm.ts";
import { reportSaved, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { mayCloseFiles, registerFileHolder } from "./closing.ts";

const places: Record<string, number> = { "/a": 1, "/b": 2, "/c": 1, "/saved": 1 };
registerFileHolder((path) => places[path] ?? 0);

beforeEach(() => {
  for (const id of ["/a", "/b", "/c"])
    reportUnsaved({
      type: "file",
      id,
      title: id,
      spaceId: null,
      status: "dirty",
      save: async () => undefined,
    });
  // Vitest runs a function returned from `beforeEach` after the test, so no unsaved file is left
  // over for the next.
  return () => ["/a", "/b", "/c"].forEach((id) => reportSaved({ type: "file", id }));
});

const asked = () => dirtyExitConfirmStore.getState().resources.map(({ id }) => id);

test.each([
  ["those that are open nowhere else", { "/a": 1, "/b": 1, "/c": 1, "/saved": 1 }, ["/a", "/c"]],
  ["one whose places all close", { "/b": 2 }, ["/b"]],
])("one question before several files close names %s", async (_, closing, names) => {
  // Not awaited yet: the promise settles only when the question, read from the store below, is
  // answered.
  const answer = mayCloseFiles(new Map(Object.entries(closing)));
  expect(asked()).toEqual(names);
  resolveDirtyExitConfirm("cancel");
  expect(await answer).toBe(false);
});

test("nobody is asked when nothing would be lost", async () => {
  expect(
    await mayCloseFiles(
      new Map([
        ["/b", 1],
        ["/saved", 1],
      ]),
    ),
  ).toBe(true);
});
