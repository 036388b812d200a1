import { expect, test, vi } from "vitest";
import { guardStoreVersion } from "./storeVersionGuard.ts";

test("a new store version keeps what people wrote and chose, and nothing else", () => {
  const kept = {
    "norvane-prefs-ui": '{"state":{"theme":"dark"}}',
    "norvane:onboarding:new-user-organization:u1": "done",
    "norvane:drafts:session:s1": "half a sentence",
    "agent-bookmarks": "[1]",
  };
  const dropped = { "nobody-knows-it": "{}", "norvane:draftsman": "x", "agent-notes": "x" };
  for (const [key, value] of Object.entries({ ...kept, ...dropped })) localStorage.setItem(key, value);
  localStorage.setItem("__store_version", "v2");

  guardStoreVersion();
  expect({ ...localStorage }).toEqual({ ...kept, __store_version: "v3" });

  localStorage.setItem("nobody-knows-it", "{}");
  guardStoreVersion();
  expect(localStorage.getItem("nobody-knows-it")).toBe("{}");
});

test("storage that cannot be cleared stays as it is, and the next start tries again", () => {
  localStorage.setItem("nobody-knows-it", "{}");
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(localStorage, "clear").mockImplementationOnce(() => {
    throw new Error("refused");
  });
  guardStoreVersion();
  expect({ ...localStorage }).toEqual({ "nobody-knows-it": "{}" });
});
