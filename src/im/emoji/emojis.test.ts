/*
 * Checks the order, limit and storage of recent emojis, and that broken storage is read as an
 * empty list.
 */
import { afterEach, expect, test } from "vitest";
import { keepRecentEmoji, mostUsedEmojis, readRecentEmojis } from "./emojis.ts";

afterEach(() => localStorage.clear());

test("the emojis used last come first, each once, and nine of them", () => {
  expect(keepRecentEmoji(["👍", "😂", "🎉"], "😂")).toEqual(["😂", "👍", "🎉"]);
  let recent: string[] = [];
  // Ten picks for nine places: "1", the oldest, falls out.
  for (const emoji of "1234567890") recent = keepRecentEmoji(recent, emoji);
  expect(readRecentEmojis()).toEqual([..."098765432"]);
  // 🔥 is also among the usual ones, but isn't repeated.
  expect(mostUsedEmojis(["🎯", "🔥"]).join(" ")).toBe("🎯 🔥 👍 ❤️ 😂 🎉 👀 🙏 👏");
});

test.each([
  ['[1, "👍"]', ["👍"]],
  ["{", []],
  ["{}", []],
])("what else stands there is no emoji: %s", (kept, emojis) => {
  localStorage.setItem("norvane.im.recent-emojis", kept);
  expect(readRecentEmojis()).toEqual(emojis);
});
