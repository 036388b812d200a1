import { expect, test, vi } from "vitest";
import { guardStoreVersion } from "./storeVersionGuard.ts";

test("a new store version keeps what people wrote and chose, and nothing else", () => {
  const kept = {
    "norvane-prefs-ui": '{"state":{"theme":"dark"}}',
    "norvane:onboarding:new-user-organization:u1": "done",
    "norvane:drafts:session:s1": "half a sentence",
    "agent-bookmarks": "[1]",
  };
  const dropped = { "terminal-sessions": "{}", "norvane:draftsman": "x", "agent-notes": "x" };
  for (const [key, value] of Object.entries({ ...kept, ...dropped })) localStorage.setItem(key, value);
  localStorage.setItem("__store_version", "v2");

  guardStoreVersion();
  expect({ ...localStorage }).toEqual({ ...kept, __store_version: "v3" });

  localStorage.setItem("terminal-sessions", "{}");
  guardStoreVersion();
  expect(localStorage.getItem("terminal-sessions")).toBe("{}");
});

test("storage that cannot be cleared stays as it is, and the next start tries again", () => {
  localStorage.setItem("terminal-sessions", "{}");
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(localStorage, "clear").mockImplementationOnce(() => {
    throw new Error("refused");
  });
  guardStoreVersion();
  expect({ ...localStorage }).toEqual({ "terminal-sessions": "{}" });
});
