/*
 * Folds one run's events in order and checks the projection after them, then its end.
 */
import { expect, it } from "vitest";
import { applySharedTaskLiveEvent, EMPTY_SHARED_TASK } from "./sharedTask.ts";

const block = (fields: object) => ({ type: "agent.stream.content_block_start", payload: { block: fields } });
const run = (fields: object) => ({
  type: "chat.session.run_state.updated",
  payload: { run_state: { run_id: "r", started_at: "2026-01-01T10:00:00Z", ...fields } },
});
const committed = (fields: object) => ({
  type: "agent.stream.message_committed",
  payload: { role: "assistant", ...fields },
});

it("follows a task step by step to its end", () => {
  // Four of these must change nothing: the result for an unknown call, the message of another run,
  // the tool artifact and the status "sleeping", which isn't in the list.
  const events = [
    run({ status: "running" }),
    block({ type: "tool_use", id: "1", name: "read_file" }),
    block({ type: "tool_use", id: "2", name: "edit_file" }),
    block({ type: "tool_result", tool_use_id: "2", is_error: true }),
    block({ type: "tool_result", tool_use_id: "unknown" }),
    committed({ run_id: "r" }),
    committed({ run_id: "another" }),
    committed({ message_kind: "tool_artifact" }),
    run({ status: "sleeping" }),
  ];
  const live = events.reduce(applySharedTaskLiveEvent, EMPTY_SHARED_TASK);
  // Step 2 has ended with an error, so step 1, still running, is the current one again. Of three
  // committed messages only the first counts.
  expect(live).toMatchObject({
    run_state: { status: "running" },
    current_step: { id: "1", title: "read_file" },
    recent_steps: [{ status: "running" }, { id: "2", status: "error" }],
    step_count: 1,
  });
  // Without `ended_at`, `state_changed_at` gives the end: 30 seconds after the start.
  const ended = run({ status: "completed", state_changed_at: "2026-01-01T10:00:30Z" });
  expect(applySharedTaskLiveEvent(live, ended)).toMatchObject({ duration_ms: 30_000, current_step: null });
});
