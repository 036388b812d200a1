/*
 * Applies single actions to a list of tasks and rebuilds that list from a series of calls. An
 * action goes through applyTodoAction, which hands it to one function per kind; refusals come back
 * as values with an error kind, not as exceptions. The list passed in isn't changed: a success
 * carries a new state, which the caller has to keep for the next action. For a conversation,
 * deriveTodoState collects the calls from the messages and replays them one after another through
 * the same rules, starting with no list.
 */
import { isFilled, isRecord, readJson } from "../values.ts";
import type { ToolErrorKind } from "./toolResults.ts";
import { isBlock, type StoredMessage } from "./messages.ts";

/**
 * The agent's list of tasks: one open list a conversation, changed by the calls of its tool "todo". The host judges
 * each call by these rules, and the pages replay the calls to know the list, so both must judge alike. The messages
 * and hints are read by the model.
 */
export interface TodoItem {
  /**
   * Chosen by the caller, not generated here. Actions find their task by it, so open and add
   * refuse an id that occurs twice.
   */
  id: string;
  content: string;
  status: TodoStatus;
}

/**
 * Kept as a value so that unknown input can be matched against it, with the type derived from it.
 * Only "completed" freezes a task; a cancelled one can still be changed or removed.
 */
export const TODO_STATUSES = ["pending", "in_progress", "paused", "completed", "cancelled"] as const;
export type TodoStatus = (typeof TODO_STATUSES)[number];

export interface TodoState {
  /** The open list; null while there is none. */
  open: TodoItem[] | null;
}

/**
 * A new action needs a branch in applyTodoAction, and its name in the hints there, which spell the
 * actions out by hand.
 */
export const TODO_ACTIONS = ["open", "add", "update", "remove", "close"] as const;
type TodoAction = (typeof TODO_ACTIONS)[number];

/**
 * Check ok first: it decides whether the state or the error fields are there.
 */
export type TodoActionResult = TodoSuccess | TodoFailure;

interface TodoSuccess {
  ok: true;
  action: TodoAction;
  state: TodoState;
  /** The list after the action; when the action closed it, as it was then. */
  snapshot: TodoItem[];
  /**
   * True after close and after the removal of the last task; state.open is null then.
   */
  closed: boolean;
}

interface TodoFailure {
  ok: false;
  error_kind: ToolErrorKind;
  message: string;
  /**
   * The part of the input at fault, with a dot for nested ones, as in "item.status".
   */
  field?: string;
  hint?: string;
}

export function applyTodoAction(state: TodoState, input: unknown): TodoActionResult {
  if (!isRecord(input))
    return fail("missing_required_param", "todo input must be an object", {
      field: "action",
      hint: "Pass action as one of: open, add, update, remove, close.",
    });
  // Looking the action up, instead of testing it, gives it the narrow type that the switch below
  // needs.
  const action = TODO_ACTIONS.find((known) => known === input.action);
  if (!action)
    return fail("invalid_param_format", `Invalid action "${String(input.action)}"`, {
      field: "action",
      hint: "Use action: open | add | update | remove | close.",
    });
  // Must come before the check for an open list, as it is the one action that works without one.
  if (action === "open") return open(state, input.items);
  if (!state.open)
    return fail("todo_list_not_open", "No todo list is open", {
      hint: 'Call todo(action="open") with items first.',
    });
  switch (action) {
    case "add":
      return add(state.open, input.item);
    case "update":
      return update(state.open, input);
    case "remove":
      return remove(state.open, input.id);
    case "close":
      // Closing asks nothing of the tasks: unfinished ones are closed along with the rest. The
      // snapshot keeps the list that the state gives up.
      return { ok: true, action, state: { open: null }, snapshot: state.open, closed: true };
  }
}

function open(state: TodoState, given: unknown): TodoActionResult {
  if (state.open)
    return fail("todo_list_already_open", "A todo list is already open", {
      hint: 'Call todo(action="close") before opening a new list.',
    });
  // Anything but an array counts as an empty list and is refused below with the same message.
  const items = Array.isArray(given)
    ? given.map((item) => parseTodoItem(item, { allowCompleted: true }))
    : [];
  const valid = items.filter((item) => item !== null);
  // Measured against all the items given, not just the valid ones. Ids "1" and "1" make a set of
  // one against two items, so the list isn't unique.
  const isUnique = new Set(valid.map(({ id }) => id)).size === items.length;
  const begun = valid.filter(({ status }) => status === "in_progress").length;
  // All or nothing: a single unreadable entry refuses the whole list, so the model never has to
  // find out which tasks were taken.
  if (items.length === 0 || valid.length < items.length || !isUnique || begun > 1)
    return fail("todo_invalid_items", "open requires a non-empty items[] with unique ids", {
      field: "items",
      hint: 'Pass items: [{ id, content, status }, ...] with at most one in_progress. Use update(status="paused") after a real blocking condition is found.',
    });
  return succeed("open", valid);
}

function add(items: TodoItem[], given: unknown): TodoActionResult {
  if (!isRecord(given))
    return fail("todo_invalid_items", "add requires item with id and content", { field: "item" });
  // Only a missing or null status becomes "pending"; a wrong one stays and is refused below.
  const wanted = { ...given, status: given.status ?? "pending" };
  const item = parseTodoItem(wanted, { allowCompleted: false, allowPaused: false });
  // The parser already turns away completed and paused tasks here, but lets "cancelled" through,
  // which the second half of the condition catches.
  if (!item || (item.status !== "pending" && item.status !== "in_progress"))
    return fail("todo_invalid_items", "add requires item with id, content, and pending|in_progress status", {
      field: "item",
      hint: 'Do not add items already completed or paused; use update(status="paused") after a real blocking condition is found.',
    });
  // Completed tasks count too, so their ids can't be used again while the list is open.
  if (items.some(({ id }) => id === item.id))
    return fail("todo_invalid_items", `Todo id "${item.id}" already exists`, {
      field: "item.id",
      hint: "Use update for existing ids, or pick a new id.",
    });
  // A pending task may join any list; only a task that begins at once has to fit in with the
  // others.
  if (item.status === "in_progress") {
    if (items.some(({ status }) => status === "in_progress"))
      return fail("invalid_param_format", "At most one task can be in_progress", { field: "item.status" });
    if (items.some(({ status }) => status === "paused"))
      return fail("invalid_param_format", STILL_BLOCKED, { field: "item.status", hint: RESUME_TO_START });
  }
  return succeed("add", [...items, item]);
}

/**
 * Shared by add and findConflict, so that both refuse in the same words. Being declared after add
 * does no harm, since add reads it only when called.
 */
const STILL_BLOCKED = "Cannot start another task while a paused task is still blocked";
const RESUME_TO_START = "Resume or complete the paused task before starting another in_progress item.";

function update(items: TodoItem[], input: Record<string, unknown>): TodoActionResult {
  const { id, content, status } = input;
  if (!isFilled(id)) return fail("missing_required_param", "update requires id", { field: "id" });
  // A value that isn't a string counts as not given. With content 5 and status "paused", only the
  // status changes.
  if (typeof content !== "string" && typeof status !== "string")
    return fail("missing_required_param", "update requires content and/or status", {
      field: "content",
      hint: "Provide at least one of content or status.",
    });
  const wanted = TODO_STATUSES.find((known) => known === status);
  // A misspelt status is an error even beside valid content; otherwise the words would change and
  // the status would silently stay.
  if (typeof status === "string" && !wanted)
    return fail("invalid_param_format", `Invalid status "${status}"`, { field: "status" });
  const item = items.find((known) => known.id === id);
  if (!item)
    return fail("todo_invalid_items", `Todo id "${id}" not found`, {
      field: "id",
      hint: "Use an id from the current open list.",
    });
  // Comes before any look at the new values, so even an update that would change nothing is
  // refused for a completed task.
  if (item.status === "completed")
    return fail("todo_item_frozen", `Todo "${id}" is completed and cannot be modified`, {
      hint: "Completed items are frozen. Add a new item or close and open a new list.",
    });
  // A fresh object, so that lists returned earlier, such as snapshots, keep the old values. What
  // wasn't given is taken over from the task.
  const next: TodoItem = {
    id,
    content: typeof content === "string" ? content : item.content,
    status: wanted ?? item.status,
  };
  if (!isFilled(next.content))
    return fail("todo_invalid_items", "content cannot be empty", { field: "content" });
  // The task itself is left out of the comparison; otherwise renaming a task in progress would
  // conflict with its own status. With no conflict, the new task takes the old one's place and the
  // order stays.
  return (
    findConflict(
      next.status,
      items.filter((other) => other !== item),
    ) ??
    succeed(
      "update",
      items.map((other) => (other === item ? next : other)),
    )
  );
}

/** The entry that keeps another one from this status: one task is worked on or blocked at a time. */
function findConflict(status: TodoStatus, others: TodoItem[]): TodoFailure | undefined {
  // Only "in_progress" and "paused" can conflict. A change to "pending", "completed" or
  // "cancelled" passes through all the branches to undefined.
  const isBegun = others.some((other) => other.status === "in_progress");
  const isPaused = others.some((other) => other.status === "paused");
  const conflict = (message: string, hint: string) =>
    fail("invalid_param_format", message, { field: "status", hint });
  // Asked before the paused case, so if the others include both a begun and a paused task, the
  // model hears of the begun one first.
  if (status === "in_progress" && isBegun)
    return conflict(
      "At most one task can be in_progress",
      'update changes one row via id. First todo(action="update", id=<current>, status="completed"), then start the next item.',
    );
  if (status === "in_progress" && isPaused) return conflict(STILL_BLOCKED, RESUME_TO_START);
  if (status === "paused" && isPaused)
    return conflict(
      "Cannot pause another task while a paused task is still blocked",
      "Resume or complete the paused task before pausing another item.",
    );
  if (status === "paused" && isBegun)
    return conflict(
      "Cannot pause a task while another task is in_progress",
      "Only the currently blocking task should be paused.",
    );
  return undefined;
}

/**
 * Completed tasks can't be taken out one by one; they leave with the whole list when it is closed.
 */
function remove(items: TodoItem[], id: unknown): TodoActionResult {
  if (!isFilled(id)) return fail("missing_required_param", "remove requires id", { field: "id" });
  const item = items.find((known) => known.id === id);
  if (!item) return fail("todo_invalid_items", `Todo id "${id}" not found`, { field: "id" });
  if (item.status === "completed")
    return fail("todo_item_frozen", `Todo "${id}" is completed and cannot be removed`, {
      hint: "Completed items stay until the list is closed.",
    });
  // Taking the last task away closes the list, so that no empty one stays open and blocks the next
  // open. The snapshot is empty, and a replay records a group without tasks for it.
  if (items.length === 1)
    return { ok: true, action: "remove", state: { open: null }, snapshot: [], closed: true };
  return succeed(
    "remove",
    items.filter((other) => other !== item),
  );
}

/** Reads an entry of a to-do list, with its three fields alone; null for anything else. */
export function parseTodoItem(
  value: unknown,
  options: { allowCompleted?: boolean; allowPaused?: boolean } = {},
): TodoItem | null {
  if (!isRecord(value) || !isFilled(value.id) || !isFilled(value.content)) return null;
  const status = TODO_STATUSES.find((known) => known === value.status);
  // The two options have opposite defaults: completed tasks are refused unless allowed, paused
  // ones accepted unless forbidden.
  if (!status || (status === "completed" && !options.allowCompleted)) return null;
  if (status === "paused" && options.allowPaused === false) return null;
  return { id: value.id, content: value.content, status };
}

/**
 * State and snapshot share one array, so neither may be changed in place.
 */
const succeed = (action: TodoAction, items: TodoItem[]): TodoSuccess => ({
  ok: true,
  action,
  state: { open: items },
  snapshot: items,
  closed: false,
});

const fail = (
  error_kind: ToolErrorKind,
  message: string,
  more: Pick<TodoFailure, "field" | "hint"> = {},
): TodoFailure => ({ ok: false, error_kind, message, ...more });

// — replaying a conversation

/** The list as a conversation's calls leave it, and those that they closed. */
export interface DerivedTodoState {
  /**
   * Includes completed tasks for as long as their list isn't closed; empty when no list is open.
   */
  activeTodos: TodoItem[];
  /**
   * In the order in which the lists were closed.
   */
  completedGroups: { anchorToolCallId: string; todos: TodoItem[] }[];
  /** The same groups of items by the call that closed them. */
  anchorMap: Map<string, TodoItem[]>;
}

/** A call of the tool, as a side holds it: stored, or still streaming in. */
export interface TodoCall {
  /**
   * Records with the same id are one call met several times, of which the replay uses just one.
   */
  id: string;
  input: unknown;
  /** The call's place among the others; it orders them where all have one. */
  sequence?: number | undefined;
  /** The answer of the call, as its result's JSON tells it. */
  answer?: string | undefined;
}

/** The calls in the order in which they were met; failed ones left out. */
export function replayTodoCalls(calls: readonly TodoCall[]): DerivedTodoState {
  // Replacing the record of a known id keeps its first place in the map, so without sequence
  // numbers a call stays where it was first met.
  const records = new Map<string, TodoCall>();
  for (const call of calls) {
    const known = records.get(call.id);
    if (!known || isNewer(call, known)) records.set(call.id, call);
  }
  const inOrder = [...records.values()];
  // One call without a number is enough to leave all of them in the order they were met, as
  // numbers can't place it among the others.
  if (inOrder.every(({ sequence }) => sequence !== undefined))
    inOrder.sort((one, other) => one.sequence! - other.sequence!);

  const completedGroups: DerivedTodoState["completedGroups"] = [];
  let state: TodoState = { open: null };
  for (const { id, input, answer } of inOrder) {
    let result = applyTodoAction(state, input);
    // a window has the newest messages only: the list was opened further up
    if (!result.ok && result.error_kind === "todo_list_not_open" && answer)
      result = readAnswer(input, answer) ?? result;
    // a list that was never closed gives way to the next
    if (!result.ok && result.error_kind === "todo_list_already_open")
      result = applyTodoAction({ open: null }, input);
    // A refused call leaves the state as it was, and the replay goes on with the next one.
    if (!result.ok) continue;
    state = result.state;
    if (result.closed) completedGroups.push({ anchorToolCallId: id, todos: result.snapshot });
  }
  return {
    activeTodos: state.open ?? [],
    completedGroups,
    anchorMap: new Map(completedGroups.map(({ anchorToolCallId, todos }) => [anchorToolCallId, todos])),
  };
}

/** What the host has made of a call. */
function readAnswer(input: unknown, answer: string): TodoActionResult | null {
  const told = readJson(answer);
  // An answer that can't be used falls back to an empty record. The check for items below then
  // returns null, and the caller keeps its refusal.
  const data = isRecord(told) && isRecord(told.data) ? told.data : {};
  const action = isRecord(input) && TODO_ACTIONS.find((known) => known === input.action);
  if (!action || !Array.isArray(data.items)) return null;
  // Unreadable entries are skipped here, unlike in open: the host has already acted on the call,
  // so the rest is still worth showing.
  const items = data.items.flatMap((item) => parseTodoItem(item, { allowCompleted: true }) ?? []);
  // The items are the list after the call, so the action isn't applied to them again; it only
  // labels the result.
  if (data.closed !== true) return succeed(action, items);
  return { ok: true, action, state: { open: null }, snapshot: items, closed: true };
}

/**
 * Decides which record of a repeated id stays. A numbered one beats one without a number; on a
 * tie, or where neither has one, the later met wins. With 5 known, 4 is dropped and another 5
 * replaces it.
 */
function isNewer(next: TodoCall, known: TodoCall): boolean {
  if (next.sequence === undefined) return known.sequence === undefined;
  return known.sequence === undefined || next.sequence >= known.sequence;
}

/** The calls of stored messages, those of subagents and failed ones apart. */
export function todoCallsOf(messages: readonly StoredMessage[]): TodoCall[] {
  const own = messages.filter(({ subagent_run_id }) => !subagent_run_id);
  const failed = collectFailedTodoCallIds(own);
  // Results are taken from messages of any role, while the calls below come from the assistant's
  // alone. Each block is wrapped twice because flatMap removes one layer, leaving the pairs that
  // Map needs.
  const answers = new Map(
    own
      .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
      .flatMap((block) => (isBlock(block, "tool_result") ? [[block.tool_use_id, block.content]] : [])),
  );
  return own
    .filter(({ role }) => role === "assistant")
    .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
    .flatMap((block) => {
      // Input that couldn't be parsed says nothing reliable about the action, so the call is
      // passed over.
      if (!isBlock(block, "tool_use") || block.name !== "todo" || block.input_parse_error) return [];
      const id = block.id || block.block_id;
      // Without an id, a call could be neither matched with its result nor told apart from others.
      if (!id || failed.has(id)) return [];
      // The answer is undefined while no result is there; the call is then judged by the rules
      // alone.
      return [{ id, input: block.input, sequence: block.arrival_seq, answer: answers.get(id) }];
    });
}

function collectFailedTodoCallIds(messages: readonly StoredMessage[]): Set<string> {
  const blocks = messages
    .filter(({ subagent_run_id }) => !subagent_run_id)
    .flatMap(({ content_blocks_json: own = [] }) => own);
  const calls = new Set(
    blocks.flatMap((block) => (isBlock(block, "tool_use") && block.name === "todo" ? [block.id] : [])),
  );
  // The replay can't detect these failures by itself: a close that the rules accept may still have
  // an error result, and then it must not count.
  return new Set(
    blocks.flatMap((block) =>
      isBlock(block, "tool_result") && block.is_error && calls.has(block.tool_use_id)
        ? [block.tool_use_id]
        : [],
    ),
  );
}

export const deriveTodoState = (messages: readonly StoredMessage[]): DerivedTodoState =>
  replayTodoCalls(todoCallsOf(messages));
