/*
 * Scripts whole conversations as generators that call the steps of a given `Turn` in order and
 * pass on the events it makes. `yield*` also carries the person's answer back down into
 * `askApproval` or `askQuestion`, so a script can branch on it. `begin` has to come first, and
 * blocks can be told only between `startMessage` and `endMessage`. `isRequest` tells the player at
 * which events it must wait for an answer.
 */
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import { failed, type Turn, type TurnScript } from "./turn.ts";

/** Whole turns, which `standInEngine.ts` plays to a window. */

export function* textTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.think("A greeting. ", "I answer it.");
  yield* turn.say("Hello! ", "What shall ", "we work on?");
  yield* turn.stopReason("end_turn", { input_tokens: 900, output_tokens: 12 });
  yield* turn.endMessage();
  yield* turn.end();
}

/** A turn in which a file is deleted after the person has allowed it. */
export function* approvalTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.think("One file.");
  yield* turn.call("c1", "delete_file", { path: "old.txt" });
  yield* turn.stopReason("tool_use", { input_tokens: 900, output_tokens: 30 });
  // Asked while the message with call `c1` is still open, because the turn looks the tool's name
  // and input up there. The result must also come before `endMessage`.
  const isAllowed = yield* turn.askApproval("c1");
  if (isAllowed) yield* turn.runTool("c1", { success: true, data: { path: "old.txt" } });
  else yield* turn.result("c1", failed("The user didn't allow it"));
  yield* turn.endMessage();
  yield* turn.startMessage();
  yield* turn.say(isAllowed ? "Done." : "I left the file where it is.");
  yield* turn.stopReason("end_turn", { input_tokens: 1000, output_tokens: 8 });
  yield* turn.endMessage();
  yield* turn.end();
}

export function* questionTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  const question = {
    id: "colour",
    prompt: "Which colour?",
    options: [
      { id: "red", label: "Red" },
      { id: "blue", label: "Blue" },
    ],
  };
  yield* turn.call("c1", "ask_user", { questions: [question] });
  yield* turn.stopReason("tool_use", { input_tokens: 900, output_tokens: 30 });
  const answer = yield* turn.askQuestion("c1", [question]);
  // A dismissed question has no payload; the tool then still succeeds, with empty data.
  yield* turn.result("c1", { success: true, data: answer?.payload ?? {} });
  yield* turn.endMessage();
  yield* turn.startMessage();
  yield* turn.say("Thank you.");
  yield* turn.stopReason("end_turn", { input_tokens: 1000, output_tokens: 8 });
  yield* turn.endMessage();
  yield* turn.end();
}

/** The model's stream breaks in the middle of a sentence. */
export function* errorTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.say("Let me lo");
  const error_message = "The model's server closed the connection";
  const failure = { error_class: "LLM_PROVIDER_ERROR", error_message } as const;
  // No stop reason comes before this: the message keeps its half sentence and takes the error
  // along into the stored messages.
  yield* turn.endMessage({ ...failure, category: "upstream_error", partial_reason: "stream_interrupted" });
  yield* turn.end({ error: true, ...failure, error_category: "upstream_error" });
}

/** The person stops the run while a command is at work. */
export function* abortTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.say("I run the tests.");
  yield* turn.call("c1", "shell", { command: "npm test" });
  // `c1` has no result yet, so `abort` adds a failed one, closes the message and ends the run.
  yield* turn.abort();
}

export const RECORDED_TURNS = { textTurn, approvalTurn, questionTurn, errorTurn, abortTurn };

export const userMessage = (id: string, content: string) =>
  ({ id, role: "user", created_at: "2026-01-01T00:00:00.000Z", content, client_event_id: id }) as const;

/**
 * A type missing here would let the script run on at once, with no answer.
 */
const REQUESTS = [
  "agent.stream.approval_requested",
  "agent.stream.ask_user_required",
  "agent.stream.ask_form_required",
  "agent.stream.request_approval_required",
];

/** The run waits for a person. */
export const isRequest = (message: EngineStreamMessage) =>
  "event" in message && REQUESTS.includes(message.event.type);
