import { expect, test } from "vitest";
import type { ResourceEvent } from "#src/spaces/resourceEvents.ts";
import { afterEditorEvent, resourceUpdateToDocumentPatch } from "./events.ts";

test("people see which agents write, each once", () => {
  const start = { editor_type: "agent", editor_id: "run", editor_name: "", action: "start" } as const;
  const editors = afterEditorEvent([], start);
  expect(editors).toMatchObject([{ id: "run", name: "AI", type: "agent" }]);
  expect(afterEditorEvent(editors, start)).toBe(editors);
  expect(afterEditorEvent(editors, { ...start, editor_id: "other", action: "stop" })).toBe(editors);
  expect(afterEditorEvent(editors, { ...start, action: "stop" })).toEqual([]);
});

const NOW = "2027-01-01T10:00:00.000Z";
test.each<[string, Partial<ResourceEvent>, object | undefined]>([
  ["later", { title: "New", updated_at: "2027-01-01T10:00:01Z" }, { title: "New" }],
  ["what this window did itself", { title: "New", updated_at: NOW }, undefined],
  ["without a time", { status: "archived" }, { status: "archived" }],
  ["an unknown status, tags that are none", { status: "odd", metadata: { tags: [1] } }, undefined],
  ["an icon that was taken away", { metadata: { icon: "", tags: ["a"] } }, { icon: "", tags: ["a"] }],
  ["no update", { type: "resource_trashed", title: "New" }, undefined],
])("a change elsewhere: %s", (_, event, expected) => {
  const whole = { type: "resource_updated", resource_id: "d", ...event } as ResourceEvent;
  const patch = resourceUpdateToDocumentPatch(whole, { updated_at: NOW });
  if (expected) expect(patch).toMatchObject(expected);
  else expect(patch).toBeUndefined();
});
