/*
 * Runs model choices against a simulated server and host, two variables that the functions in
 * window.Norvane write to. Each test chooses through switchModel or setModelParamOverride, then
 * compares the session in the chat store with what the server keeps or the host was told last. A
 * promise stays unawaited where a test looks at the state in between.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ModelParamOverrides } from "#protocol/agent/operations.ts";
import type { ChatSession, SessionModel } from "#protocol/api/chat.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { modelIdOf } from "./deviceModels.ts";
import { applySessionModelEvent, setModelParamOverride, switchModel } from "./sessionModel.ts";
import { useChatStore } from "./useChatStore.ts";

const REFUSED = ["gone", "lost"];
let server: SessionModel;
/** What the host's agents think by. */
let host: ModelParamOverrides | null | undefined;
const effort = (value: string) => ({ key: "reasoning_effort", value }) as const;
const session = () => useChatStore.getState().getSessionById("s")!;

beforeEach(() => {
  server = { current_model_id: "a", context_tier_id: null, model_param_overrides: null };
  host = undefined;
  useChatStore.getState().upsertSessionInSpace("space", { id: "s", ...server } as ChatSession);
  window.Norvane = {
    async apiRequest({ data, body }: { data?: unknown; body?: unknown }) {
      const sent = (body ?? data) as string | object;
      const { model_id, ...rest } = typeof sent === "string" ? JSON.parse(sent) : (sent as never);
      if (REFUSED.includes(model_id))
        return {
          status: 404,
          headers: {},
          data: { success: false, code: "NOT_FOUND", message: "Not found" },
        };
      // A change of parameters alone carries no model_id, so the spread adds nothing and the
      // current model stays.
      server = { ...server, ...(model_id && { current_model_id: model_id }), ...rest };
      return { status: 200, headers: {}, data: { success: true, data: server } };
    },
    agentEngine: {
      async setSessionModelParamOverrides(_sessionId: string, overrides: ModelParamOverrides | null) {
        host = overrides;
        return { success: true };
      },
    },
  } as never;
});
afterEach(async () => {
  vi.restoreAllMocks();
  delete window.Norvane;
  await runAllResetActions("logout");
});

test("a model holds at once, and brings along how it thought here before", async () => {
  await setModelParamOverride("s", "a", effort("high"));
  const switched = switchModel("s", "b");
  // Holds before the await because choose writes to the store before it waits for the server.
  expect(session().current_model_id).toBe("b");
  await switched;
  expect(host).not.toHaveProperty("reasoning_effort");
  await switchModel("s", "a");
  expect([server.current_model_id, host?.reasoning_effort]).toEqual(["a", "high"]);
});

test("a refused model leaves the conversation and the host as they were, unless somebody has chosen since", async () => {
  await setModelParamOverride("s", "a", effort("low"));
  await expect(switchModel("s", "gone")).rejects.toThrow();
  expect([session().current_model_id, host?.reasoning_effort]).toEqual(["a", "low"]);

  // Both calls share one pending entry, so its count is 2. The refusal lowers it to 1 and writes
  // nothing back, which leaves b in view; the end of b's own call brings it to 0 and writes the
  // confirmed model.
  const [refused, taken] = [switchModel("s", "gone"), switchModel("s", "b")];
  await expect(refused).rejects.toThrow();
  expect(session().current_model_id).toBe("b");
  await taken;
  expect([session().current_model_id, server.current_model_id]).toEqual(["b", "b"]);
});

test("what another window chose shows, but not over a choice that is on its way from here", async () => {
  applySessionModelEvent("s", { ...server, current_model_id: "c" });
  expect(session().current_model_id).toBe("c");
  const own = switchModel("s", "b");
  // With b under way the event only replaces confirmed in the pending entry, and the server's
  // answer to b then overwrites d there.
  applySessionModelEvent("s", { ...server, current_model_id: "d" });
  expect(session().current_model_id).toBe("b");
  await own;
  expect(session().current_model_id).toBe("b");
});

test("a model of this computer is told to no server, and only who is signed in can take it", async () => {
  const plan = { connected: false, models: [] };
  window.Norvane!.openaiCodex = { getStatus: async () => plan };
  await expect(switchModel("s", "codex:plan")).rejects.toThrow();
  expect(modelIdOf(session())).toBe("a");

  // getStatus hands out this same object, so the change reaches the next switch.
  plan.connected = true;
  await switchModel("s", "codex:plan");
  await setModelParamOverride("s", "codex:plan", effort("high"));
  expect([modelIdOf(session()), host?.reasoning_effort]).toEqual(["codex:plan", "high"]);
  expect(server).toEqual({ current_model_id: "a", context_tier_id: null, model_param_overrides: null });
  // two choices, of which none came through
  await Promise.allSettled([switchModel("s", "gone"), switchModel("s", "lost")]);
  // The first goBack given is kept for both calls and runs at the second refusal, when the count
  // reaches 0; confirmed still holds the parameters with high.
  expect([modelIdOf(session()), host?.reasoning_effort]).toEqual(["codex:plan", "high"]);
  // The server has kept a all the while, so this switch writes locally and sends no request.
  await switchModel("s", "a");
  expect([modelIdOf(session()), host?.reasoning_effort]).toEqual(["a", undefined]);
});
