/*
 * Checks how the results of a turn are gathered, by feeding hand-built messages to the functions
 * and comparing what comes out. Small builders make a message from blocks and changed files, and a
 * tool call from a use and its result. The cases go from one turn's files to subagents' work, then
 * to the bare parser, and last to the question whether records were changed.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import {
  artifactsOfTurn,
  earlierArtifacts,
  hasChangedRecords,
  parseSubagentDeliverables,
} from "./turnArtifacts.ts";

/**
 * Leaves diff_summary out altogether when no files are given, as spreading false adds nothing. The
 * cast lets a message do with the few fields that are read here.
 */
const message = (blocks: object[], files: { file: string; status: string }[] = []) =>
  ({
    id: "m",
    role: "assistant",
    created_at: "",
    content_blocks_json: blocks,
    ...(files.length > 0 && { diff_summary: { files } }),
  }) as unknown as ChatMessage;

/**
 * The payload's fields are spread over those of the block when it is read, so a kind in the
 * payload would win over this one.
 */
const handed = (payload: object, kind = "file") => ({
  type: "norvane_rich_content",
  kind,
  summary: "",
  payload,
});
const local = (relative_path: string) => handed({ artifact_kind: "local_file", relative_path });
/**
 * Use and result share the id, by which they are paired. The content is a JSON string because the
 * reader parses it and looks under data.
 */
const call = (id: string, name: string, input: object, data: object) => [
  { type: "tool_use", id, name, input },
  {
    type: "tool_result",
    tool_use_id: id,
    is_error: false,
    content: JSON.stringify({ success: true, data }),
  },
];
const titles = (...messages: ChatMessage[]) =>
  artifactsOfTurn(messages, "/work").own.map(({ title }) => title);

test("a file stands there once, whoever names it how, and what was deleted or only corrected doesn't", () => {
  const said = [local("a.md"), local("gone.txt"), local("main.ts"), local("new.ts")];
  const files = [
    { file: "/work/a.md", status: "modified" },
    { file: "/work/gone.txt", status: "deleted" },
    { file: "/work/main.ts", status: "modified" },
    { file: "/work/new.ts", status: "added" },
    { file: "/work/package-lock.json", status: "added" },
    { file: "/work/out/chart.png", status: "added" },
  ];
  // The lock file is dropped though it was added, and main.ts though it was named, as it is code
  // that was only modified. new.ts is code as well, but new, so it stays and ranks last.
  expect(titles(message(said, files))).toEqual(["a.md", "chart.png", "new.ts"]);
  // The relative a.md is matched with the end of /work/a.md in the changed files. Joined to /moved
  // it would get another key, and the file would stand there twice.
  const afterMove = artifactsOfTurn([message(said, files)], "/moved").own;
  expect(afterMove.map(({ path }) => path)).toEqual(["/work/a.md", "/work/out/chart.png", "/work/new.ts"]);
  // the same turn has gone on with what it had made
  const later = message([], [{ file: "/work/new.ts", status: "modified" }]);
  // Modified code is normally taken out, but the first message's added status is remembered for
  // the whole turn.
  expect(titles(message(said, files), later)).toContain("new.ts");
});

test("what subagents have made counts, with their names; a widget shows in the answer itself", () => {
  const made = [
    { artifact_kind: "local_file", relative_path: "a.md" },
    { resource_type: "kivdoc", resource_id: "d1", title: "Plan" },
    { resource_type: "kivdoc", url: "https://example.com/d2", title: "Elsewhere" },
  ];
  const answer = `Done.\n<norvane-subagent-deliverables>${JSON.stringify(made)}</norvane-subagent-deliverables>`;
  const blocks = [
    ...call("c1", "agent", {}, { agents: [{ label: "Writer", answer }] }),
    ...call("c2", "show_widget", { title: "Boats" }, {}),
    handed({ resource_type: "kivdoc", resource_id: "d1", title: "Plan" }, "resource_ref"),
  ];
  const { own, all } = artifactsOfTurn([message(blocks)], "/work");
  // The document comes first by rank, though a.md was found first. Handing over d1 a second time
  // neither doubles it nor loses the subagent's name.
  expect(own).toMatchObject([
    { title: "Plan", kind: "document", sourceSubagentName: "Writer" },
    { title: "a.md", path: "a.md", sourceSubagentName: "Writer" },
  ]);
  // Plan, a.md and the widget: the record with only a foreign url gives nothing.
  expect(all).toHaveLength(3);
  const before = artifactsOfTurn([message([local("/work/a.md"), local("b.md")])], "/work");
  // /work/a.md and the a.md shown now have the same key once the folder is put before the relative
  // path, so only b.md is left.
  expect(earlierArtifacts([before], all).map(({ title }) => title)).toEqual(["b.md"]);
});

// An opening tag without its closing one ends the reading but keeps what came before. Text that is
// no list counts as none, and entries that aren't objects, such as the 1, are skipped.
test.each([
  [
    "<norvane-subagent-deliverables>[{}]</norvane-subagent-deliverables> and then <norvane-subagent-deliverables>[",
    1,
  ],
  ["<norvane-subagent-deliverables>no list</norvane-subagent-deliverables>", 0],
  ["<norvane-subagent-deliverables>[1, {}, {}]</norvane-subagent-deliverables>", 2],
])("%s has %i deliverables", (words, count) => {
  expect(parseSubagentDeliverables(words)).toHaveLength(count);
});

test("a call that failed has left nothing to take back", () => {
  registerToolCards({ edit_document: { changesRecords: true } as never });
  const [use, result] = call("c", "edit_document", {}, {}) as ContentBlock[];
  // The result holds no deliverables, so the yes comes from the card registered for the tool's
  // name.
  expect(hasChangedRecords([use!, result!])).toBe(true);
  expect(hasChangedRecords([use!, { ...result!, is_error: true } as ContentBlock])).toBe(false);
});
