import type { FinishedCall } from "../contracts.ts";
import { RunFailure } from "./failure.ts";

/** The same call that fails so often in a row won't succeed the next time. */
const MAX_SAME_FAILURES = 3;

/** Ends runs that would go on for ever. */
export function createLimits(maxSteps: number) {
  let steps = 0;
  let failing = { what: "", times: 0 };

  return {
    /** Another request to the model is wanted. */
    step() {
      if (++steps < maxSteps && failing.times < MAX_SAME_FAILURES) return;
      const [words, reason] =
        steps >= maxSteps
          ? ([
              `The agent has taken ${maxSteps} steps, as many as it may take in one go.`,
              "many_steps",
            ] as const)
          : ([
              `The agent tried the same thing ${MAX_SAME_FAILURES} times, and it failed each time.`,
              "same_failures",
            ] as const);
      throw new RunFailure("TOOL_ERROR", "tool_error", words, { suggested: "open_execution_limits", reason });
    },

    note({ call, result }: FinishedCall) {
      const what = result.success ? "" : `${call.name} ${JSON.stringify(call.input)}`;
      if (!what) failing = { what, times: 0 };
      else failing = { what, times: what === failing.what ? failing.times + 1 : 1 };
    },
  };
}
