import { describe, expect, test } from "vitest";
import type { ContentBlock, StoredMessage } from "./messages.ts";
import { applyTodoAction, deriveTodoState, replayTodoCalls, type TodoItem, type TodoStatus } from "./todo.ts";

/**
 * Ids and contents follow from the position, so items("completed", "pending") has the ids "1" and
 * "2". The rows below rely on this when they name id "1" or "2".
 */
const items = (...states: TodoStatus[]): TodoItem[] =>
  states.map((status, index) => ({ id: `${index + 1}`, content: `Task ${index + 1}`, status }));
const apply = (open: TodoItem[] | null, input: unknown) => applyTodoAction({ open }, input);

// Each row holds a name, the list before the call, the input, and the error kind and message
// joined by a space. Where an input breaks a rule that is checked late, the row's list and other
// fields are valid, so that no earlier check answers first.
test.each<[string, TodoItem[] | null, unknown, string]>([
  ["no object", null, "open", "missing_required_param todo input must be an object"],
  ["an unknown action", null, { action: "fly" }, 'invalid_param_format Invalid action "fly"'],
  ["nothing open", null, { action: "close" }, "todo_list_not_open No todo list is open"],
  [
    "a list that is open",
    items("pending"),
    { action: "open", items: items("pending") },
    "todo_list_already_open A todo list is already open",
  ],
  [
    "two tasks at once from the start",
    null,
    { action: "open", items: items("in_progress", "in_progress") },
    "todo_invalid_items open requires a non-empty items[] with unique ids",
  ],
  [
    "a done task that is added",
    items("pending"),
    { action: "add", item: { id: "9", content: "x", status: "completed" } },
    "todo_invalid_items add requires item with id, content, and pending|in_progress status",
  ],
  [
    "an id that is taken",
    items("pending"),
    { action: "add", item: { id: "1", content: "x" } },
    'todo_invalid_items Todo id "1" already exists',
  ],
  [
    "a new task beside a paused one",
    items("paused"),
    { action: "add", item: { id: "9", content: "x", status: "in_progress" } },
    "invalid_param_format Cannot start another task while a paused task is still blocked",
  ],
  [
    "a second task in progress",
    items("in_progress", "pending"),
    { action: "update", id: "2", status: "in_progress" },
    "invalid_param_format At most one task can be in_progress",
  ],
  [
    "a pause while another task is worked on",
    items("in_progress", "pending"),
    { action: "update", id: "2", status: "paused" },
    "invalid_param_format Cannot pause a task while another task is in_progress",
  ],
  [
    "new words for a done task",
    items("completed"),
    { action: "update", id: "1", content: "x" },
    'todo_item_frozen Todo "1" is completed and cannot be modified',
  ],
  [
    "nothing to update",
    items("pending"),
    { action: "update", id: "1" },
    "missing_required_param update requires content and/or status",
  ],
  [
    "no words left",
    items("pending"),
    { action: "update", id: "1", content: " " },
    "todo_invalid_items content cannot be empty",
  ],
  [
    "a done task that is removed",
    items("completed"),
    { action: "remove", id: "1" },
    'todo_item_frozen Todo "1" is completed and cannot be removed',
  ],
])("the list refuses %s", (_what, open, input, expected) => {
  const result = apply(open, input);
  // An accepted action becomes the empty string, which matches no row, so a rule that stops
  // refusing shows up as a failure. Field and hint aren't compared.
  expect(result.ok ? "" : `${result.error_kind} ${result.message}`).toBe(expected);
});

// The last column has the statuses of the list after the action, or null where the action has
// closed it.
test.each<[string, TodoItem[] | null, unknown, string[] | null]>([
  ["opens", null, { action: "open", items: items("in_progress", "pending") }, ["in_progress", "pending"]],
  [
    "adds as pending",
    items("paused"),
    { action: "add", item: { id: "9", content: "x" } },
    ["paused", "pending"],
  ],
  [
    "goes on with a paused task",
    items("paused"),
    { action: "update", id: "1", status: "in_progress" },
    ["in_progress"],
  ],
  [
    "renames the task in progress",
    items("in_progress"),
    { action: "update", id: "1", content: "x" },
    ["in_progress"],
  ],
  ["closes with its last task", items("pending"), { action: "remove", id: "1" }, null],
  ["closes", items("completed"), { action: "close" }, null],
])("the list %s", (_what, open, input, expected) => {
  const result = apply(open, input);
  // A refusal yields false, which equals neither an array nor null. The fallback turns the
  // undefined of a closed list into the null that the rows expect.
  expect(result.ok && (result.state.open?.map(({ status }) => status) ?? null)).toEqual(expected);
});

describe("a conversation's calls", () => {
  // Together these make a list of one task with id "1" that is begun and then completed.
  // Completing the last task doesn't close the list.
  const open = { action: "open", items: items("in_progress") };
  const done = { action: "update", id: "1", status: "completed" };

  test("lead to its list, failed ones and those of subagents apart", () => {
    const call = (id: string, input: object): ContentBlock => ({
      type: "tool_use",
      id,
      name: "todo",
      input: input as Record<string, unknown>,
    });
    // It points at call "c" by tool_use_id; that link alone marks the call as failed.
    const failed: ContentBlock = { type: "tool_result", tool_use_id: "c", content: "", is_error: true };
    const message = (blocks: ContentBlock[], more: Partial<StoredMessage> = {}): StoredMessage => ({
      id: "m",
      role: "assistant",
      created_at: "",
      content_blocks_json: blocks,
      ...more,
    });
    // Calls "a" and "b" count. "c" has an error result and "d" belongs to a subagent; if either
    // were replayed, its close would empty activeTodos.
    const messages = [
      message([call("a", open), call("b", done)]),
      message([call("c", { action: "close" }), failed]),
      message([call("d", { action: "close" })], { subagent_run_id: "s" }),
    ];
    expect(deriveTodoState(messages)).toMatchObject({
      activeTodos: [{ id: "1", status: "completed" }],
      completedGroups: [],
    });
    // The same close from the conversation itself does count: the list leaves activeTodos and is
    // found under "e", the call that closed it.
    const closed = deriveTodoState([...messages, message([call("e", { action: "close" })])]);
    expect(closed.activeTodos).toEqual([]);
    expect(closed.anchorMap.get("e")).toMatchObject([{ status: "completed" }]);
  });

  test("tell the list also where only the newest of them are known", () => {
    const list = items("completed", "in_progress", "pending");
    // Has the shape that the replay reads: the items under data as they stand after the call, and
    // whether the call closed the list.
    const answer = (closed: boolean) => JSON.stringify({ success: true, data: { items: list, closed } });
    const [earlier, later] = ["1", "2"].map((id) => ({ action: "update", id, status: "completed" }));
    // No call here opens a list. The update in "a" is refused at first, so its answer supplies the
    // list; "b" has no answer and is applied to that list by the ordinary rules, which completes
    // task "2".
    const known = [
      { id: "a", input: earlier, answer: answer(false) },
      { id: "b", input: later },
    ];
    expect(replayTodoCalls(known).activeTodos).toEqual(items("completed", "completed", "pending"));
    // With closed set to true, the items of the answer become a completed group and not the open
    // list.
    const closed = replayTodoCalls([{ id: "a", input: { action: "close" }, answer: answer(true) }]);
    expect(closed).toMatchObject({ activeTodos: [], completedGroups: [{ todos: list }] });
  });

  // Of the three records of "b", number 5 wins over 3 and also over 4, which comes after it.
  // Sorting then puts "a" with number 1 first, so the list is open when "b" renames its task.
  test("count in the order of their numbers, and the newest of a repeated one", () => {
    const { activeTodos } = replayTodoCalls([
      { id: "b", input: { action: "update", id: "1", content: "Old" }, sequence: 3 },
      { id: "a", input: open, sequence: 1 },
      { id: "b", input: { action: "update", id: "1", content: "New" }, sequence: 5 },
      { id: "b", input: { action: "close" }, sequence: 4 },
    ]);
    expect(activeTodos).toMatchObject([{ content: "New" }]);
  });

  test("may open a list over one that was never closed", () => {
    const next = { action: "open", items: [{ id: "2", content: "Next", status: "pending" }] };
    const { activeTodos, completedGroups } = replayTodoCalls([
      { id: "a", input: open },
      { id: "b", input: next },
    ]);
    // The first list is dropped without a group, since no call closed it.
    expect([activeTodos, completedGroups]).toMatchObject([[{ id: "2" }], []]);
  });
});
