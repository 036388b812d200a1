/*
 * Holds the decoders of tool answers to the many forms in which answers arrive, then draws cards
 * from such answers and reads what a person would see. The decoder tests compare plain values. For
 * the cards, callOf turns an answer into a call by way of readAnswer, and show looks up the view
 * by the tool's name and waits until it is there. The two card modules are imported for their
 * effect alone, before a card is looked up. Some tests render by themselves, because they need a
 * tab scope, a query client or the general card.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { ToolResultBlock } from "#protocol/agent/messages.ts";
import { type ToolCall, getToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import { openTab } from "#src/shell/openTab.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { GenericToolCard } from "./genericToolCard.tsx";
import { computeDiffStats, decodeDiffResult, layOut } from "./changes.ts";
import { decodeTerminalResult, terminalStatusFromPayload } from "./commandResult.ts";
import { failureOf } from "./failures.ts";
import { decodeCodeSearchResult } from "./foundFiles.ts";
import "./furtherCards.tsx";
import "./ownCards.tsx";
import { decodeRecordOp, decodeSqlResult, decodeUpdateByFilterResult, writeCsv } from "./recordResults.ts";
import { readAnswer } from "./useToolCall.ts";
import { decodeWebPageFetchResult, decodeWebSearchResult } from "./webResults.ts";

/**
 * The shorthand keys give the tests below their titles through %s.
 */
const DECODERS = {
  decodeDiffResult,
  decodeTerminalResult,
  decodeCodeSearchResult,
  decodeWebSearchResult,
  decodeWebPageFetchResult,
  decodeSqlResult,
  decodeRecordOp,
  decodeUpdateByFilterResult,
};

test.each(Object.entries(DECODERS))("%s leaves alone what it doesn't know", (_, decode) => {
  // Nine values go through eight decoders. The answer has to be null and not an empty result,
  // because null is what sends a card such as DiffCardRenderer to the general one.
  for (const foreign of [undefined, null, "", 7, [], [null], {}, { data: null }, { color: "red" }])
    expect(decode(foreign)).toBeNull();
});

// Which field wins when several could answer: "running" outweighs an exit code of 0, an stdout
// that is empty still goes before output, and server_name goes before host. Numbers written as
// text become numbers, while a session's id becomes text.
test.each([
  [
    { status: "running", exit_code: 0 },
    { backgrounded: true, exit_code: null },
  ],
  ['{"exitCode":"2","output":"a","stderr":"b"}', { exit_code: 2, stdout: "a", stderr: "b" }],
  [{ error: "No such host" }, { stderr: "No such host", exit_code: null, backgrounded: false }],
  [
    { success: true, data: { stdout: "", output: "other", agentSessionId: 4 } },
    { stdout: "", session_id: "4" },
  ],
  [{ stdout: "x", server_name: "web-1", host: "10.0.0.1" }, { server: "web-1" }],
])("a command's answer %j", (answer, result) => {
  // toMatchObject compares just the fields named in a case; what else the decoder adds is left
  // open.
  expect(decodeTerminalResult(answer)).toMatchObject(result);
});

// The more telling reason wins: a timeout is reported as such although a signal ended the command.
// A status that isn't known gives undefined and no guess.
test.each([
  [{ killed_reason: "app_exit", status: "killed" }, "app_exit"],
  [{ killed_reason: "user" }, "terminated"],
  [{ abort_reason: "timeout", exited_by: "signal" }, "timeout"],
  [{ exited_by: "exec_failure" }, "failed"],
  [{ status: "completed" }, "success"],
  [{ status: "odd" }, undefined],
])("a command that ended with %j", (answer, end) => {
  expect(terminalStatusFromPayload(answer)).toBe(end);
});

const rows = (answer: unknown) => {
  const { lines, marks, numbers } = layOut(decodeDiffResult(answer) ?? []);
  return lines.map((line, place) => `${numbers[place] ?? ""}${marks[place]?.[0] ?? ""} ${line}`);
};

// Removed and added lines are numbered apart, so two old lines and one new give 1, 2 and then 1.
// An edit without start_line counts from 1, and a row with ⋯ parts two edits. In the last case
// "--- x" stands inside a hunk, so it is the removed line "-- x" and no file header; changes also
// goes before old_string.
test.each([
  [{ path: "a", old_string: "one\ntwo", new_string: "1" }, ["1r one", "2r two", "1a 1"]],
  [
    {
      edits: [
        { old_lines: ["a"], new_lines: ["b"], start_line: 7 },
        { old_lines: [], new_lines: ["c"] },
      ],
    },
    ["7r a", "7a b", " ⋯", "1a c"],
  ],
  [
    { changes: { a: { unified_diff: "@@ -3 +3 @@\n--- x\n+++ y" } }, old_string: "no" },
    ["3r -- x", "3a ++ y"],
  ],
])("an edit's answer %j", (answer, shown) => {
  expect(rows(answer)).toEqual(shown);
});

test("of a long edit all lines count, also those that don't come along", () => {
  // Two lines came along, but the counts speak of 9,000 added and 3 removed.
  const change = {
    unified_diff: "@@ -0,0 +1,9000 @@\n+a\n+b",
    is_cut: true,
    added_lines: 9_000,
    removed_lines: 3,
  };
  const answer = { success: true, data: { path: "a", changes: { a: change } } };
  // The numbers given with the change go before counting its lines, which would yield 2 and 0.
  expect(computeDiffStats(answer)).toEqual({ added: 9_000, removed: 3 });
  expect(rows(answer)).toHaveLength(2);
});

test.each([
  [
    "Found 2 files\nsrc/a.ts:12:const a = 1;\nC:\\b.ts:3:x:y\nsrc\n... truncated",
    [
      { file: "src/a.ts", line: 12, text: "const a = 1;" },
      { file: "C:\\b.ts", line: 3, text: "x:y" },
      { file: "src", line: 0, text: "" },
    ],
  ],
  ["No matches found.\n\nFound 0 total occurrences across 0 files.", []],
])("a written list of files %j", (output, matches) => {
  expect(decodeCodeSearchResult({ output })).toEqual({ matches, match_count: matches.length });
});

const item = (title: string, url: string, snippet: string) => ({ title, url, snippet });

// Answers in records, numbered lines, bold links and text blocks come to the same items. Brackets
// within an address belong to it. In the fourth case the repeated address is passed over, "Below"
// becomes the snippet, and the link that isn't closed gives no item. In the last one the list line
// isn't taken for a snippet.
test.each([
  [{ results: [{ title: "A", link: "https://a", description: "b" }] }, [item("A", "https://a", "b")]],
  ["1. [A](https://a/b_(c)) - Words", [item("A", "https://a/b_(c)", "Words")]],
  ["**[A](https://a)** — Words", [item("A", "https://a", "Words")]],
  ["[A](https://a)\nhttps://a\nBelow\n[B](https://b\n", [item("A", "https://a", "Below")]],
  [[{ type: "text", text: "[A](https://a)\n- other" }], [item("A", "https://a", "")]],
])("a search in the web %j", (answer, items) => {
  expect(decodeWebSearchResult(answer)).toEqual(items);
});

// The full stop that ends the sentence is no part of the address, and the first heading serves as
// title. Content that is there but empty goes before text. A preview ends after 1,000 characters.
test.each([
  ["Content from https://a.com/x.\n## Prices\nLow", { url: "https://a.com/x", title: "Prices" }],
  [
    { url: "https://a", content: "", text: "other" },
    { url: "https://a", content_preview: "" },
  ],
  [{ content: "x".repeat(2000) }, { url: "", content_preview: "x".repeat(1000) }],
])("a fetched page %j", (answer, page) => {
  expect(decodeWebPageFetchResult(answer)).toMatchObject(page);
});

test("rows come as lists or records, and leave as CSV", () => {
  const records = decodeSqlResult({ success: true, data: [{ a: 1, b: 'x "y", z' }, { a: null }] })!;
  // The columns come from the records together, so the second row has undefined where its record
  // lacks b, and keeps the null that it was given.
  expect(records).toEqual({
    columns: ["a", "b"],
    rows: [
      [1, 'x "y", z'],
      [null, undefined],
    ],
    total_rows: 2,
  });
  // The field with quotes and a comma is put in quotes, its own quotes doubled. Null and undefined
  // both leave an empty field, which makes the last line a lone comma.
  expect(writeCsv(records)).toBe('a,b\n1,"x ""y"", z"\n,');
  // One row came along, yet the total of 90 stands: it may exceed the number of rows.
  expect(decodeSqlResult({ columns: ["a"], rows: [[1]], total_rows: 90 })).toMatchObject({ total_rows: 90 });
});

test("a record is known by its id, also in a sentence", () => {
  expect(decodeRecordOp("Created. ID: rec_7 in Prices")).toMatchObject({ record_id: "rec_7" });
  // The outer id is the record's; the one within data is a field that happens to have that name.
  expect(decodeRecordOp({ id: "rec_7", data: { id: "a field" } })).toEqual({ record_id: "rec_7" });
});

test("an update by conditions is a preview until it has a result", () => {
  // The count of updated records is there to mislead: with a confirm_token beside it this is still
  // a preview. The total comes as text and has to become a number.
  const preview = { confirm_token: "t", matched_total: "3", updated_count: 1 };
  expect(decodeUpdateByFilterResult({ data: preview })).toMatchObject({
    phase: "preflight",
    matched_total: 3,
  });
  const errors = [
    { record_id: "a", reason: "old" },
    { record_id: "a", reason: "locked" },
  ];
  // Record a has two reasons, of which the later one, "locked", stays. Record b is listed as
  // failed without a reason and gets a dash.
  const done = { updated_count: 1, errors, failed_record_ids: ["a", "b"] };
  expect(decodeUpdateByFilterResult(done)).toMatchObject({
    phase: "committed",
    failures: new Map([
      ["a", "locked"],
      ["b", "—"],
    ]),
  });
});

/**
 * Runs the content through readAnswer, so that a card gets its data as that function reads it and
 * not as a test imagines it. An error makes the call "failed"; without data the card gets an empty
 * object.
 */
function callOf(name: string, content: unknown, input = {}): ToolCall {
  const block = { type: "tool_result", tool_use_id: "c", content, is_error: false } as ToolResultBlock;
  const { data = {}, error } = readAnswer(block, undefined);
  return { id: "c", name, phase: error ? "failed" : "done", input, data, ...(error && { error }) };
}

async function show(call: ToolCall): Promise<HTMLElement> {
  // The exclamation marks check nothing at run time: a name without a definition throws on this
  // line.
  const View = getToolCardDefinition(call.name)!.View!;
  const { container } = render(
    <LateParts>
      <View call={call} sessionId="s" tabScopeKey={null} />
    </LateParts>,
  );
  // A view may come late, and reading the container before that would find it empty.
  await waitFor(() => expect(container.firstChild).not.toBeNull());
  return container;
}

test("links in answers open web pages and nothing else", async () => {
  const openExternal = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("Norvane", { openExternal });
  const links = [
    "https://a.com/",
    "javascript:alert(1)",
    "file:///etc/passwd",
    "mailto:a@b.c",
    "/etc/passwd",
  ];
  // Five results go in and one link comes out, the one with https. Titles are made from the
  // addresses, so the link's text tells which of them it is.
  await show(callOf("web_search", { results: links.map((url) => ({ title: `To ${url}`, url })) }));
  expect(screen.getAllByRole("link").map((link) => link.textContent)).toEqual(["To https://a.com/"]);
  fireEvent.click(screen.getByRole("link"));
  expect(openExternal).toHaveBeenCalledExactlyOnceWith("https://a.com/");
});

test("a long result shows its first rows, and what has another form its plain answer", async () => {
  const data = Array.from({ length: 25 }, (_, place) => ({ place, name: null }));
  await show(callOf("sql_query", { success: true, data }));
  // One row is the header, the other ten are the first of 25.
  expect(screen.getAllByRole("row")).toHaveLength(11);
  // Each of the ten rows has a null name, so ten dashes also show that the remaining rows aren't
  // there.
  expect(screen.getAllByText("—")).toHaveLength(10);
  // This object holds no rows, so its JSON is shown. The first card is still on the screen, which
  // is why the text is read from this card's own container.
  const plain = await show(callOf("sql_query", { success: true, data: { affected: 3 } }));
  expect(plain.textContent).toContain('"affected": 3');
});

test("a list in any tool's answer shows as rows", () => {
  const call = callOf("shop__list", { success: true, data: { tabs: [{ title: "Prices" }] } });
  render(<GenericToolCard call={call} sessionId="s" tabScopeKey={null} />);
  // getByRole throws if there are several, so one record with one field must give exactly one
  // cell, even though the list lies within another field.
  expect(screen.getByRole("cell").textContent).toBe("Prices");
});

test("what a connector says of a screen or a film shows as such, and of anything else as its fields", async () => {
  const answer = async (name: string, said: object) => {
    // The connector's words are JSON inside the text of an answer, so the card has to parse twice
    // over before it can tell what they describe.
    const data = { success: true, data: { connector: "Phone", text: JSON.stringify(said) } };
    const card = <GenericToolCard call={callOf(name, data)} sessionId="s" tabScopeKey={null} />;
    const { container } = render(<LateParts>{card}</LateParts>);
    await waitFor(() => expect(container.textContent).not.toBe(""));
    return container;
  };
  const size = { screen_width: 1080, screen_height: 2400 };
  const shot = await answer("phone__look", { ...size, ui_tree: "Button “Pay”", elementCount: 1 });
  expect(shot.textContent).toContain("1080 × 2400");
  // The number in the button's name is elementCount. The tree's text is looked for after the click
  // that opens it.
  fireEvent.click(screen.getByRole("button", { name: /UI 元素树 \(1/ }));
  expect(shot.textContent).toContain("Button “Pay”");
  const scenes = [
    { name: "Beach", isMain: true, tracks: [{ type: "audio", elementCount: 2 }] },
    { tracks: [] },
  ];
  // 65 seconds read as 1:05. The second scene has no name and is called by its place, 片段 2, while
  // 片段：2 is the count of scenes.
  const film = await answer("film__read", { total_duration_sec: 65, fps: 30, scenes });
  for (const words of ["1:05", "30 fps", "片段：2", "Beach", "audio", "片段 2"])
    expect(film.textContent).toContain(words);
  // A width and a picture don't make a screen: these fields have to end in the dl of a plain
  // record.
  const product = await answer("shop__read", { width: 3, image_url: "https://a.com/chair.png" });
  expect(product.querySelector("dl")).not.toBeNull();
});

test("of the tabs that an agent has found, those that are still open can be shown", async () => {
  openTab("s", { type: "note", id: "a", title: "Prices" });
  openTab("s", { type: "note", id: "c", title: "Later" });
  // The answer and the open tabs overlap in note:a alone. note:b is no longer open, and note:c is
  // open but wasn't found by the agent, so it must not be listed.
  const tabs = [
    { tab: "note:a", type: "note", title: "Prices", address: "https://shop.example/prices?page=2" },
    { tab: "note:b", type: "note", title: "Closed since" },
  ];
  const data = { success: true, data: { tabs, browser_sessions: ["shop"] } };
  const View = getToolCardDefinition("list_open_tabs")!.View!;
  render(<View call={callOf("list_open_tabs", data)} sessionId="s" tabScopeKey="s" />);
  // Text of neighbouring elements runs together here, hence "Pricesshop". The address is shown
  // without its scheme and query.
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    "Pricesshop.example/prices",
    "Closed since",
    "shop",
  ]);
  // getByRole also proves that there is one button: the closed tab and the browser session have
  // none.
  fireEvent.click(screen.getByRole("button"));
  expect(useSpaceContextTabsStore.getState().scopes["s"]!.activeKey).toBe("note:a");
});

test("a command that failed on a server still shows what it printed, and one that was stopped hasn't failed", async () => {
  const answer = { success: false, exit_code: 127, stdout: "looking", server_name: "web-1" };
  const call = callOf("ssh_execute", answer, { command: "find it" });
  // The call counts as failed, and still the card has to show server, command and output instead
  // of the failure alone.
  expect(failureOf(call)).toBeTruthy();
  expect((await show(call)).textContent).toContain("web-1 $ find itlooking");
  // Ended by a signal, but on the agent's wish, so failureOf must stay undefined.
  const stopped = { status: "killed", killed_reason: "stopped by the agent", exited_by: "signal" };
  expect(failureOf(callOf("run_terminal_command", { success: true, data: stopped }))).toBeUndefined();
  // Here status is a field of the record itself and says nothing about how the call went.
  const record = callOf("create_record", { success: true, data: { id: "order", status: "failed" } });
  expect(failureOf(record)).toBeUndefined();
});

test("the person sees the picture that the agent has looked at", async () => {
  const readBinaryFile = vi.fn(async () => ({ data: new Uint8Array([1, 2, 3]) }));
  window.Norvane = { fileSystem: { readBinaryFile } } as never;
  const picture = { media_type: "image/jpeg", file: "c1.jpeg" };
  const call = callOf("read_file", {
    success: true,
    data: { path: "/photos/sea.jpg", content: "", picture },
  });
  const { View } = getToolCardDefinition("read_file")!;
  // The view gets a query client of its own, so nothing read elsewhere can stand in for the
  // picture.
  render(
    <QueryClientProvider client={new QueryClient()}>
      {View && <View call={call} sessionId="s" tabScopeKey={null} />}
    </QueryClientProvider>,
  );
  const image = await screen.findByRole("img", { name: "sea.jpg" });
  // The bytes are turned into a blob address after they have been read, so the image may be there
  // before its src is.
  await waitFor(() => expect(image.getAttribute("src")).toMatch(/^blob:/));
  // The picture is read from the path of the file that the agent opened, not from the name in
  // picture.file.
  expect(readBinaryFile).toHaveBeenCalledExactlyOnceWith("/photos/sea.jpg");
});

test("a presentation shows slide by slide what was read, made or changed", async () => {
  const deck = { slide_id: "d", title: "Deck", link: "norvane://resource/kivslide/d" };
  const words = (content: string) => ({ type: "text", content, x: 1 });
  // Gives the text of the list items in one card, one per slide or edit. The deck's own fields are
  // added to each answer.
  const lines = async (name: string, data: object, input = {}) => {
    const view = await show(callOf(name, { success: true, data: { ...deck, ...data } }, input));
    return [...view.querySelectorAll("li")].map((line) => line.textContent);
  };
  const outline = [{ page: "page-4", title: "Prices", elements: 3 }];
  expect(await lines("read_slides", { pages: outline })).toEqual([expect.stringMatching(/Prices$/)]);
  // The image has no words to show; the two texts lose their tags and are joined as "One · Two".
  const page = { elements: [words("<p>One</p>"), { type: "image", src: "a.png" }, words("<p>Two</p>")] };
  // Reading takes the slides from the answer. Here and for edits the answer has just the deck, so
  // the lines must come from the input.
  expect(await lines("create_slides", {}, { pages: [page] })).toEqual([expect.stringMatching(/One · Two$/)]);
  const edits = [
    { op: "add_page", fields: page },
    { op: "change_element", page: "page-2", element: "e", fields: { content: "<p>Three</p>" } },
    { op: "delete_page", page: "page-3" },
  ];
  expect(await lines("edit_slides", {}, { edits })).toEqual([
    expect.stringMatching(/One · Two$/),
    expect.stringMatching(/Three$/),
    expect.any(String),
  ]);
});

test("of changed records people see those that were left out, and no ids", async () => {
  const table = { table_id: "t", title: "Prices", link: "norvane://resource/kivdata/t" };
  // One of two records was made. The error about the other must be seen, while the id of the first
  // stays hidden.
  const data = { ...table, count: 1, record_ids: ["r-1"], errors: ["Record 2: No number"] };
  const records = [{ Price: 5 }, { Price: "x" }];
  const { textContent: shown } = await show(
    callOf("batch_create_records", { success: true, data }, { records }),
  );
  expect(shown).toContain("Record 2: No number");
  expect(shown).not.toContain("r-1");
});

test("a folder's list names what lies in it, and says how much more there is", () => {
  const card = getToolCardDefinition("list_directory")!;
  const View = card.View!;
  const entries = [
    { path: "src", type: "folder" },
    { path: "a.ts", type: "file", size: 3 },
  ];
  const data = { path: "/home/anna/shop", entries, truncated: true, missing: 40 };
  const call: ToolCall = { id: "a", name: "list_directory", phase: "done", input: {}, data };
  render(<View call={call} sessionId="s" tabScopeKey={null} />);
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual(["src/", "a.ts"]);
  // Two entries and one more item for the 40 that are missing.
  expect(screen.getAllByRole("listitem")).toHaveLength(3);
  // Without a path, or with ".", the name is the last part of the answer's path. A path that was
  // asked for stays as it is.
  const named = [{}, { path: "." }, { path: "src/ui" }].map((input) => card.compactSummary!(input, data));
  expect(named).toEqual(["shop", "shop", "src/ui"]);
});

test("a file that came with a message is called as the person calls it", () => {
  const { compactSummary } = getToolCardDefinition("read_file")!;
  const paths = ["attachments/1b35b1e2-lease.pdf", "/work/1b35b1e2-lease.pdf"];
  const names = paths.map((path) => compactSummary!({ path }, {}));
  // The leading id is dropped just for a file under attachments/; the same name elsewhere may be
  // the file's real one and stays whole.
  expect(names).toEqual(["lease.pdf", "1b35b1e2-lease.pdf"]);
});
