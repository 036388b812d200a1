/*
 * Turns a table of tool calls into a stored conversation, without playing a turn. stepScene looks
 * up a group in STEPS and makes a tool_use block of each step, followed by a tool_result block if
 * the call came to an end. The third entry of a step decides by its shape: null was stopped, an
 * object with a `failure` text failed, and any other object is the data of a success.
 */
import type { ContentBlock, StoredMessage } from "#protocol/agent/messages.ts";

/** A call: its tool, its arguments, and what came of it. */
type Step = [name: string, input: object, end: object | Failure | Stopped];

/**
 * Recognised by its `failure` text alone, so the data of a successful step must not have a
 * property of that name.
 */
interface Failure {
  failure: string;
  kind: string;
}
/** What stands for a call whose turn ended before it did. */
type Stopped = null;

const LONG = "Cost estimate for the roof of the boathouse, second and last version of January 2027.xlsx";
const BOATS = { table_id: "t1", title: "Boats", link: "norvane://resource/table/t1?title=Boats" };
/**
 * Numbers from 1: lines(2, "+new") gives "+new 1" and "+new 2".
 */
const lines = (count: number, line: string) => Array.from({ length: count }, (_, at) => `${line} ${at + 1}`);
/**
 * The space after the header belongs to the first line passed and marks it as unchanged. The
 * others must bring their own plus or minus.
 */
const diff = (...changed: string[]) => `@@ -4,2 +4,${changed.length} @@\n ${changed.join("\n")}`;
/**
 * Passes an empty first line to take up that space, so that the first real change keeps its sign
 * at the start of the line. The result is keyed by path, as one edit could touch several files.
 */
const changes = (path: string, ...changed: string[]) => ({ [path]: { unified_diff: diff("", ...changed) } });

/**
 * The position of a step becomes part of its id, so inserting one renumbers those behind it. Some
 * steps belong together: the dev server that runs as c1 is the one that stop_terminal ends later.
 * Empty results, such as a search without files or a query without rows, are successes here and
 * not failures.
 */
const STEPS: Record<string, readonly Step[]> = {
  files: [
    ["read_file", { path: "a.ts" }, { path: "/work/a.ts", content: "let a = 1;", start_line: 41 }],
    ["edit_file", { path: LONG }, { path: LONG, changes: changes(LONG, "-old", ...lines(30, "+new")) }],
    [
      "edit_file",
      { path: "a.ts", old_string: "b", new_string: "c" },
      failed("Read it first.", "tool_stale_read"),
    ],
    ["write_file", { path: "a.md", contents: "# Begun" }, null],
    [
      "write_file",
      { path: "b.md" },
      { path: "b.md", changes: changes("b.md", `+${"All of it. ".repeat(30)}`) },
    ],
    ["delete_file", { path: "/work/old.ts" }, { path: "/work/old.ts" }],
    [
      "grep_search",
      { pattern: "net" },
      { matches: [{ file: "src/a.ts", line: 7, text: "net: 1" }], total_matches: 90 },
    ],
    ["todo", {}, { closed: true, items: [{ id: "1", content: "Read", status: "completed" }] }],
    ["glob_search", { glob_pattern: "*.zig" }, { files: [], total_files: 0 }],
  ],
  commands: [
    [
      "run_terminal_command",
      { command: "npm test", explanation: "Run the tests" },
      { exit_code: 0, stdout: lines(60, "✓ test").join("\n"), duration_ms: 12_400 },
    ],
    [
      "run_terminal_command",
      { command: "grep -!", explanation: LONG.repeat(2) },
      { exit_code: 2, stderr: "grep: invalid option" },
    ],
    [
      "run_terminal_command",
      { command: "npm run dev" },
      { status: "running", session_id: "c1", stdout: "ready" },
    ],
    [
      "run_terminal_command",
      { command: "sleep 900" },
      { status: "killed", killed_reason: "timeout", stdout: "" },
    ],
    [
      "run_terminal_command",
      { command: "git push" },
      failed("The person doesn't allow this.", "permission_denied"),
    ],
    ["run_terminal_command", { command: "make" }, null],
    [
      "stop_terminal",
      { session_id: "c1" },
      { command: "npm run dev", status: "killed", killed_reason: "stopped by the agent", stdout: "" },
    ],
  ],
  records: [
    [
      "sql_query",
      { sql: "SELECT * FROM boats", explanation: "All boats" },
      {
        columns: ["name", "length", "sold", "built"],
        rows: lines(40, "Boat").map((name) => [name, 7.25, false, "2019-03-04T10:00:00Z"]),
        total_rows: 4000,
      },
    ],
    ["sql_query", { sql: "SELECT * FROM none" }, { columns: ["name"], rows: [], total_rows: 0 }],
    [
      "create_record",
      { data: { Name: "Möwe", Notes: "words ".repeat(90) } },
      { ...BOATS, record_ids: ["r1"] },
    ],
    [
      "batch_create_records",
      { records: [{ Name: "Möwe" }, { Name: "Robbe" }] },
      { ...BOATS, errors: ["Record 3: no length"] },
    ],
    [
      "list_tables",
      { query: "boats" },
      { tables: [{ table_id: "t1", name: LONG, records: 40, fields: [{ name: "Name" }] }], total: 9 },
    ],
    ["my_shop__list_orders", { from: "2026" }, { connector: "my shop", text: '[{"id":1,"total":20.5}]' }],
    ["my_shop__get_order", { id: 8 }, failed("No such order", "upstream_error")],
    ["unknown_tool", { a: 1 }, { answer: { ok: true } }],
  ],
  talk: [
    [
      "web_search",
      { query: "VAT" },
      { summary: "As **before**.", results: [{ title: "Rates", url: "https://example.com/r?y=7" }] },
    ],
    ["web_page_fetch", { url: "https://example.com/r" }, failed("There is no connection.", "network_failed")],
    [
      "find_resources",
      { query: "boats" },
      {
        resources: [
          { id: "d1", type: "document", title: LONG, place: "Harbour", snippet: "Many <em>boats</em>" },
        ],
      },
    ],
    [
      "create_document",
      { title: "Plan", markdown: lines(30, "Line").join("\n") },
      { document_id: "d", title: "Plan", link: "norvane://resource/document/d" },
    ],
    ["export_resource", { path: "/work/plan.docx" }, { path: "/work/plan.docx" }],
    [
      "ask_user",
      { questions: [{ prompt: "The old address?" }] },
      { questions: [{ prompt: "The old address?", answers: ["It leads on"] }] },
    ],
    ["ask_user", { questions: [{ prompt: "Still there?" }] }, { skipped: true }],
    ["request_approval", { title: "Send 40 letters?" }, { approved: false }],
    [
      "agent",
      { prompt: "Compare them", description: LONG },
      failed("Stopped by the user", "aborted_by_user"),
    ],
  ],
  drawings: [
    [
      "show_widget",
      { title: LONG, format: "svg", code: '<svg viewBox="0 0 600 90"><text y="40">Tom & Jerry</text></svg>' },
      {},
    ],
    ["show_widget", { title: "Orders", format: "mermaid", code: "flowchart LR\n A-->B" }, {}],
    ["show_widget", { title: "Broken", format: "mermaid", code: "flowchart LR\n A --> --> ][" }, {}],
    ["show_widget", { title: "Stopped", format: "svg", code: "<svg><rect" }, null],
    [
      "propose_plan",
      {
        plan_name: "One page each",
        overview: "Nobody's bookmark breaks.",
        todos: ["A template", LONG],
        body: "## How",
      },
      {},
    ],
  ],
};

/**
 * Has to stay a function declaration: STEPS calls it while the module loads, above this line, and
 * a const would not be set by then.
 */
function failed(failure: string, kind: string): Failure {
  return { failure, kind };
}

/** Steps of an agent in the ways in which they can end, by what they are about. */
export function stepScene(name: string): StoredMessage[] {
  // A step yields one block or two, hence flatMap. An unknown name gives no blocks at all, but
  // still both messages.
  const blocks = (STEPS[name] ?? []).flatMap(([tool, input, end], at): ContentBlock[] => {
    // Such as files0 or files1. The result refers to its call by this id.
    const id = `${name}${at}`;
    // The input is copied, so changing a property of the block's input leaves the table as it is.
    const use: ContentBlock = { type: "tool_use", id, name: tool, input: { ...input }, block_id: id };
    // Only null ends here. An empty object is truthy, so a drawing that returns `{}` still gets
    // its result.
    if (!end) return [use];
    const { failure, kind } = end as Partial<Failure>;
    // failed("Read it first.", "tool_stale_read") becomes success: false with that message under
    // `error` and the kind beside it, while other ends go under `data` unchanged.
    const answer = failure
      ? { success: false, error: { message: failure }, error_kind: kind }
      : { success: true, data: end };
    // A result's content is text, so the answer is stored as JSON and has to be parsed by whoever
    // shows it.
    const content = JSON.stringify(answer);
    const isFailed = failure !== undefined;
    return [
      use,
      { type: "tool_result", tool_use_id: id, content, is_error: isFailed, block_id: `${id}-result` },
    ];
  });
  // Both messages share one time, so their order in the array is what puts the question first.
  const created_at = "2026-12-31T10:00:00Z";
  return [
    { id: "asked", role: "user", created_at, content: name },
    { id: "answer", role: "assistant", created_at, content_blocks_json: blocks },
  ];
}
