/*
 * Feeds one proposed change of the active tab after another to the arbiter and checks the whole
 * verdict. The table covers the writers that act without the person, the last test the person,
 * whose change alone bumps the revision.
 */
import { expect, test } from "vitest";
import { type ActiveKeyWriter, arbitrateActiveKeyChange, type NavigationIntent } from "./arbitration.ts";

/**
 * Revision 3 equals the expected revision in the table, so an answer counts as current unless a
 * row passes another one.
 */
const chosen = (targetKey: string, revision = 3): NavigationIntent => ({
  writer: "user",
  targetKey,
  revision,
});
const VALID = true;
const BROKEN = false;

// The order of the checks matters: an unchanged key ends the matter before the writer is looked
// at, and for restore and source_sync a broken active tab outweighs the person's choice. An async
// answer is stale only if both an intent and an expected revision exist and differ, as 4 and 3 do.
test.each<
  [ActiveKeyWriter, string | null, string | null, boolean, NavigationIntent | undefined, string, number?]
>([
  ["restore", "file:a", "file:a", VALID, chosen("file:a"), "noop-same-active"],
  ["async_completion", "file:a", "file:b", VALID, chosen("file:a", 4), "async-stale-revision", 3],
  ["async_completion", "file:a", "file:b", VALID, chosen("file:a"), "async-still-current", 3],
  ["async_completion", "file:a", "file:b", VALID, undefined, "async-still-current", 3],
  ["async_completion", "file:a", "file:b", VALID, chosen("file:a"), "async-still-current"],
  ["source_sync", "kivweb:1", "kivweb:2", VALID, chosen("kivweb:1"), "source_sync-browser-view-follow"],
  ["restore", "file:a", "file:b", VALID, chosen("file:a"), "restore-blocked-by-user-intent"],
  ["restore", "file:a", "file:b", VALID, chosen("file:c"), "restore-structure-reconcile"],
  ["source_sync", "file:a", "file:b", BROKEN, chosen("file:a"), "source_sync-repair-invalid-active"],
  ["fallback", "file:a", "file:b", VALID, undefined, "fallback-blocked-valid-active"],
  ["fallback", "file:a", "file:b", BROKEN, undefined, "fallback-invalid-active"],
  ["self_heal", "file:a", "file:b", VALID, undefined, "self-heal-keep-user-target"],
  ["self_heal", "file:a", null, BROKEN, undefined, "self-heal-invalid-active"],
  ["somebody" as ActiveKeyWriter, "file:a", "file:b", BROKEN, undefined, "unknown-writer"],
])(
  "%s from %s to %s (valid: %s, intent: %o) → %s",
  (writer, currentActive, nextActive, isValid, intent, reason, expectedRevision) => {
    const change = { writer, currentActive, nextActive, intent, expectedRevision };
    const verdict = arbitrateActiveKeyChange({ ...change, currentActiveStructurallyValid: isValid });
    // Whether a change is allowed is derived from the wording of its reason, so a new reason
    // containing one of these words is expected to be a refusal.
    expect(verdict).toEqual({
      reason,
      allow: !/stale|blocked|keep-user|unknown/.test(reason),
      bumpRevision: false,
    });
  },
);

test("the person always may, and makes pending answers stale", () => {
  const change = { writer: "user", currentActive: "file:a", nextActive: null } as const;
  expect(arbitrateActiveKeyChange({ ...change, currentActiveStructurallyValid: true })).toEqual({
    reason: "user-intent",
    allow: true,
    bumpRevision: true,
  });
});
