/*
 * Checks the results of an agent from the block to the tab: views are taken from the registry that
 * importing `richContentBlock.tsx` fills, then rendered, and the tab store or the shown text is
 * compared. `TurnArtifactsCard` is tested with messages put into the chat store, `linkTo` and
 * `richContentDisplayName` as plain functions. The stores are shared by all tests, so each test
 * starts from what `beforeEach` resets and must undo other changes itself.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { DeviceRecord } from "#protocol/api/device.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { entryViewOf } from "#src/chat/runtime/entryViews.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { BlockTimeline } from "../bubbles/blockTimeline.tsx";
import { linkTo, richContentDisplayName } from "./resultLink.ts";
import "./richContentBlock.tsx";
import { TurnArtifactsCard } from "./turnArtifactsCard.tsx";

/**
 * The prefix matters: the effect that opens or lists tabs returns at once for a scope that does
 * not start with "conversation:".
 */
const SCOPE = "conversation:draft:space1";
/**
 * A function and not a constant, so that each call reads the store's present state instead of an
 * old snapshot.
 */
const tabs = () => useSpaceContextTabsStore.getState();
/**
 * A scope without tabs may have no entry in the store, hence the empty list.
 */
const openKeys = () => tabs().scopes[SCOPE]?.order ?? [];

// Makes the type of `TABLE` known to the registry once for the whole module. The pane draws
// nothing, since the tests look at the tab store and not at the tab's content.
contextRegistry.register({
  type: "table",
  appId: "tables",
  persistOnly: true,
  renderPane: () => null,
});

// Clearing `sessionStorage` does not forget used tokens: `openOnce.ts` also keeps them in a set
// that lives as long as the module. A new test of `auto_open` therefore needs a token of its own.
beforeEach(() => {
  tabs().clearSpaceTabs(SCOPE);
  sessionStorage.clear();
  vi.stubGlobal("Norvane", {});
  useSpaceStore.setState({ spaces: [{ id: "space1" } as WorkspaceRecord] });
});

/**
 * Renders a block the way an answer does, by looking its view up by type. Each call mounts a
 * further copy, which is how the tests below play a second showing.
 */
function show(payload: object, kind = "resource_ref") {
  const View = entryViewOf("norvane_rich_content")!;
  // The summary sits beside the payload, so it also covers the merging of the two.
  const block = { type: "norvane_rich_content", kind, summary: "Prices", payload } as unknown as ContentBlock;
  return render(
    <View
      entry={{ index: 0, block_id: "b", block, finalized: true, partial: false }}
      sessionId="s"
      messageId="m"
      tabScopeKey={SCOPE}
      result={undefined}
      isLive={false}
      isInFocus={false}
    />,
  );
}

/**
 * Type and id together make the tab key "table:t1" that the tests expect. It has neither
 * `auto_register` nor `auto_open`, so tests add the flag they need.
 */
const TABLE = { resource_type: "table", resource_id: "t1", resource_name: "Prices 2027" };

test("a table that the agent has made stands below its turn, and opens on a press", async () => {
  const block = { type: "norvane_rich_content", kind: "resource_ref", summary: "", payload: TABLE };
  const message = { id: "m", role: "assistant", created_at: "", content_blocks_json: [block] };
  useChatStore.setState({ messagesBySessionId: { s: [message as ChatMessage] } });
  render(<TurnArtifactsCard sessionId="s" messageId="m" tabScopeKey={SCOPE} />);
  // Rendering the card alone must not open a tab; only the press does.
  expect(openKeys()).toEqual([]);
  fireEvent.click(screen.getByRole("button", { name: "Prices 2027" }));
  // The opening is not finished when the click returns, so the store is polled.
  await vi.waitFor(() => expect(openKeys()).toEqual(["table:t1"]));
  expect(tabs().scopes[SCOPE]?.items["table:t1"]).toMatchObject({ title: "Prices 2027" });
});

test("what the agent has made is called as it is called now", async () => {
  // Every call to the service gets this same answer, whose name differs from the `resource_name`
  // in the block.
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ name: "Prices 2028", description: "" });
  const block = { type: "norvane_rich_content", kind: "resource_ref", summary: "", payload: TABLE };
  const message = { id: "m", role: "assistant", created_at: "", content_blocks_json: [block] };
  useChatStore.setState({ messagesBySessionId: { s: [message as ChatMessage] } });
  render(<TurnArtifactsCard sessionId="s" messageId="m" tabScopeKey={SCOPE} />);
  // The newer name arrives after the first render, so `findByRole` waits for it.
  expect(await screen.findByRole("button", { name: "Prices 2028" })).toBeTruthy();
  call.mockRestore();
  // Drops the answers cached during this test, so that the name "Prices 2028" cannot turn up in
  // later tests, which use the same `t1`.
  queryClient.clear();
});

test("what a turn made before messages were condensed in its middle stands below its end", () => {
  const block = { type: "norvane_rich_content", kind: "resource_ref", summary: "", payload: TABLE };
  // The table is in `a1`, a summary stands between, and the turn ends with `a2`. The card is asked
  // for `a2` and must still reach back past the summary.
  const messages = [
    { id: "a1", role: "assistant", created_at: "", content_blocks_json: [block] },
    { id: "s1", role: "system", created_at: "", message_kind: "compaction_summary", content: "So far" },
    { id: "a2", role: "assistant", created_at: "", content: "Done" },
  ];
  useChatStore.setState({ messagesBySessionId: { s: messages as ChatMessage[] } });
  render(<TurnArtifactsCard sessionId="s" messageId="a2" tabScopeKey={SCOPE} />);
  expect(screen.getByRole("button", { name: "Prices 2027" })).toBeTruthy();
});

test("a file stands there once, also where the agent works on another device", () => {
  const device = (id: string) => ({ id, fingerprint: id, status: "online" }) as unknown as DeviceRecord;
  // The current device is "here" while the space below belongs to "there", so the file is not on
  // the device that shows it.
  useDeviceStore.setState({ currentDevice: device("here"), devices: [device("here"), device("there")] });
  const space = { id: "space1", device_id: "there", working_dir: "/work" } as WorkspaceRecord;
  useSpaceStore.setState({ spaces: [space] });
  useChatStore.getState().upsertSessionInSpace("space1", { id: "s", space_id: "space1" } as ChatSession);
  const payload = { artifact_kind: "local_file", relative_path: "a.md" };
  const block = { type: "norvane_rich_content", kind: "file", summary: "", payload };
  // The same file as in the block, told in another way: "a.md" within the working directory
  // "/work" is "/work/a.md". The two reports must come out as one list item.
  const diff_summary = { files: [{ file: "/work/a.md", status: "added" }] };
  const message = { id: "m", role: "assistant", created_at: "", content_blocks_json: [block], diff_summary };
  useChatStore.getState().setSessionMessages("s", [message as unknown as ChatMessage]);
  render(<TurnArtifactsCard sessionId="s" messageId="m" tabScopeKey={SCOPE} />);
  expect(screen.getAllByRole("listitem")).toHaveLength(1);
  // `beforeEach` does not touch the device store, so it is emptied here.
  useDeviceStore.setState({ currentDevice: null, devices: [] });
});

test("what the agent lists among the tabs stays closed once the person has closed it", async () => {
  show({ ...TABLE, auto_register: true });
  await vi.waitFor(() => expect(openKeys()).toEqual(["table:t1"]));
  // Closes the tab as the person would, which the second `show` must respect although its effect
  // asks for the listing again.
  tabs().closeExplicitTab(SCOPE, "table:t1");
  show({ ...TABLE, auto_register: true });
  // An absence cannot be polled for: the list is empty right after the closing, so `waitFor` would
  // pass before a late opening had a chance to show.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(openKeys()).toEqual([]);
});

test("what the agent shows at once is shown once", async () => {
  const shown = { ...TABLE, auto_open: true, auto_open_token: "k1" };
  show(shown);
  await vi.waitFor(() => expect(openKeys()).toEqual(["table:t1"]));
  tabs().closeTab(SCOPE, "table:t1");
  // The token "k1" was used up by the first `show`, and without `auto_register` the effect has
  // nothing else to do.
  show(shown);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(openKeys()).toEqual([]);
});

// Each row gives a kind, its payload and words that the text must contain. A column without a
// label goes by its key, so "Count" and "ok" precede the cell 0, which must not vanish for being
// falsy. A preview of one row out of 250 says "1 / 250". In a record, lists are joined with commas
// and null becomes a dash. A heading level of 9 comes out as six marks, the deepest level that
// Markdown has.
test.each([
  [
    "cli_output_table",
    {
      cli_columns: [{ key: "n", label: "Count", type: "number" }, { key: "ok" }],
      cli_rows: [{ n: 0, ok: false }],
    },
    "1 行Countok0",
  ],
  [
    "table_preview",
    { title: "Orders", columns: [{ key: "n", label: "Count" }], rows: [{ n: 4 }], total_rows: 250 },
    "Orders250 行Count4显示 1 / 250 行",
  ],
  ["widget", { title: "Sales", code: "a drawing of another kind", format: "svg" }, "Sales"],
  [
    "cli_output_record",
    { cli_record: { name: "web-1", tags: ["a", "b"], gone: null } },
    "nameweb-1tagsa, bgone—",
  ],
  [
    "search_results",
    {
      search_results: [
        { url: "javascript:alert(1)", title: "Harbour", snippet: "the <em>harbour</em>", score: 0.5 },
      ],
    },
    "Harbour",
  ],
  [
    "document_excerpt",
    {
      filename: "plan.pdf",
      parse_status: "partial",
      document_chunks: [
        { page: 2, content: "Second" },
        { page: 1, chunk_type: "heading", heading_level: 9, content: "First" },
      ],
    },
    "###### First",
  ],
])("a list of the kind %s shows what it holds", async (kind, payload, words) => {
  const { container } = show(payload, kind);
  // These lists are loaded by a dynamic import, so their text is not there on the first render.
  await vi.waitFor(() => expect(container.textContent).toContain(words));
  // Holds for every row, and matters most for the search result with a `javascript:` address: its
  // title is shown, but not as a link.
  expect(container.querySelector("a")).toBeNull();
});

test("a result of a newer kind is named, and nothing of it is hidden", () => {
  // No view is registered for this kind, so the fallback takes its title from the block's summary,
  // "Prices".
  show({}, "hologram");
  expect(screen.getByText("Prices")).toBeTruthy();
});

test("an answer says where a block of a newer kind is missing, and what its words are taken from", () => {
  // The source has an empty title, so its chip must go by the address. The "hologram" is a block
  // type without a view, and the last block is a tool's result.
  const blocks = [
    { type: "text", text: "Harbours are deep." },
    { type: "source_ref", ref_kind: "web", snapshot: { title: "", url: "https://example.com/harbours" } },
    { type: "hologram", summary: "A harbour to walk through" },
    { type: "web_fetch_tool_result", tool_use_id: "c" },
  ] as ContentBlock[];
  const message = { id: "m", role: "assistant", created_at: "", content_blocks_json: blocks } as ChatMessage;
  render(
    <BlockTimeline
      messages={[message]}
      blocks={[blocksOf(message)]}
      results={new Map()}
      sessionId="s"
      tabScopeKey={SCOPE}
      isLive={false}
    />,
  );
  // The chip is a button only because its address may be opened; otherwise it would get no
  // `onPress`.
  expect(screen.getByRole("button", { name: /example.com/ })).toBeTruthy();
  expect(screen.getByText("A harbour to walk through")).toBeTruthy();
  // Exactly one notice, the hologram's: the tool result must not be reported as a missing block.
  expect(screen.getAllByText(/请更新到最新版本/)).toHaveLength(1);
});

// In the first row the whole path is the id, with "/" as %2F and the space as %20, while the title
// is just the file's name, with "+" for the space as in a query. A stored file without `file_id`
// falls back on its own `url`, but only if that is a resource link, so the https address gives
// undefined. A type without an id gives undefined too.
test.each([
  [
    { artifact_kind: "local_file", relative_path: "out/a b.csv" },
    "norvane://resource/file/out%2Fa%20b.csv?hint=kivfiles&title=a+b.csv",
  ],
  [
    { artifact_kind: "oss_file", file_id: "f1", filename: "x.pdf" },
    "norvane://resource/file/f1?hint=kivfiles&title=x.pdf",
  ],
  [{ artifact_kind: "oss_file", url: "norvane://resource/file/f2" }, "norvane://resource/file/f2"],
  [{ artifact_kind: "oss_file", url: "https://example.com/f2" }, undefined],
  [{ resource_type: "table" }, undefined],
])("%j leads to %s", (payload, link) => {
  expect(linkTo(payload)).toBe(link);
});

test("a thing without any name goes by the beginning of its id", () => {
  // The id has 16 characters, more than the 12 that are shown in full, so its first 8 and an
  // ellipsis remain.
  expect(richContentDisplayName({ resource_id: "0123456789abcdef" })).toBe("01234567…");
  // An id with a slash is taken for a path, and its file name goes before the title.
  expect(richContentDisplayName({ resource_id: "docs/plan.md", title: "Something" })).toBe("plan.md");
});
