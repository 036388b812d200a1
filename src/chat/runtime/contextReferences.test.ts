/*
 * Checks how a reference becomes a message block and is read back, and which label a block gets.
 * The cases are literals without shared state, so each can be changed alone.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { blockFromContextRef, contextRefFromBlock, contextRefLabel } from "./contextReferences.ts";

test.each([
  {
    type: "folder",
    resourceId: "/w/project",
    label: "project",
    meta: { kind: "dropped", source: "chat-drop" },
  },
  {
    type: "code_selection",
    resourceId: "/w/notes.txt",
    label: "notes.txt:10-12",
    meta: { startLine: 10, endLine: 12 },
  },
  {
    type: "conversation_reference",
    resourceId: "s1",
    label: "Plans",
    spaceId: "w",
    meta: { messageCount: 4 },
  },
  { type: "document", resourceId: "d1", label: "Report", preview: "First\nSecond" },
])("a reference to a $type comes back from its message as it was", (ref) => {
  // The id takes the `type:resourceId` form that contextRefFromBlock builds anew, as a block
  // doesn't carry it.
  const block = blockFromContextRef({ id: `${ref.type}:${ref.resourceId}`, ...ref });
  expect(contextRefFromBlock(block!)).toEqual({ id: `${ref.type}:${ref.resourceId}`, ...ref });
});

// A start line of 0 is falsy, so the range is left off and only the file name remains. Without a
// label, the preview's first line serves; a plan's name goes before its file.
test.each<[ContentBlock, string]>([
  [{ type: "code_selection", file_path: "C:\\w\\notes.txt", start_line: 0, end_line: 12 }, "notes.txt"],
  [{ type: "webpage", url: "https://a.b", preview: "Title\nmore" }, "Title"],
  [{ type: "plan", plan_name: "Move", file_path: "/w/plan.md" }, "Move"],
])("%j is called %s", (block, label) => {
  expect(contextRefLabel(block)).toBe(label);
});

// Values of the wrong type are passed over and the rest still gives a reference: 7 is skipped for
// "f2". An unnamed server is called by its connection id.
test.each<[ContentBlock, object]>([
  [
    { type: "field", table_id: "t1", field_ids: [7, "f2"] },
    { resourceId: "f2", meta: { tableId: "t1" } },
  ],
  [
    { type: "mcp_server", connection_id: "c1" },
    { label: "c1", meta: { serverName: "c1" } },
  ],
  [
    { type: "code_selection", file_path: "/w/a.ts", language: 3, start_line: "1", end_line: 2 },
    { meta: { endLine: 2 } },
  ],
])("%j is read as far as it makes sense", (block, ref) => {
  expect(contextRefFromBlock(block)).toMatchObject(ref);
});

// A field needs both its own id and its table's; the others lack a `doc_id` or are of a kind that
// isn't in the table.
test("what refers to nothing gives no reference", () => {
  expect(contextRefFromBlock({ type: "field", field_id: "f1" })).toBeNull();
  expect(contextRefFromBlock({ type: "field", table_id: "t1", field_ids: [7] })).toBeNull();
  expect(contextRefFromBlock({ type: "document", label: "?" } as ContentBlock)).toBeNull();
  expect(contextRefFromBlock({ type: "text", text: "hi" })).toBeNull();
});
