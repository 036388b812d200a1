/*
 * Exercises how a conversation's agent is heard and asked when it works on another device. The
 * first test replaces the gateway subscription and the API call, plays one batch into an attached
 * session, ends the run and looks at what is left in the stores. The second lets a local engine
 * answer or refuse and reads from the API spy whether the request was passed on. Both work on the
 * same global stores, under different session ids.
 */
import { expect, test, vi } from "vitest";
import type { CallElsewhere, CallsElsewhere } from "#protocol/agent/elsewhere.ts";
import type { ChatSession, RunState, RunStatus } from "#protocol/api/chat.ts";
import type { DeviceRecord } from "#protocol/api/device.ts";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { askAgent } from "./elsewhere.ts";
import { applySessionRunSnapshot } from "./serverRunState.ts";
import { attachMainStream } from "./sessionStreams.ts";
import { createStandInEngine } from "./testing/standInEngine.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";

// With `spy` the module keeps its real functions, wrapped so that a test can replace one of them.
vi.mock("#src/realtime/topics.ts", { spy: true });

test("the last words from another device aren't left open by the end of their run", async () => {
  window.Norvane = { agentEngine: createStandInEngine().operations };
  const asked = vi
    .spyOn(apiService, "call")
    .mockResolvedValue({ isHeard: true, run_state: runOf("running") });
  let tell: ((message: GatewayMessage) => void) | undefined;
  // `tell` is set before the status is given, and "connected" makes the watch draw its id and send
  // its first request within this very call.
  vi.mocked(subscribeGatewayTopic).mockImplementation((_topic, { onStatus, onEvent }) => {
    tell = onEvent;
    onStatus?.("connected");
    return () => undefined;
  });
  useChatStore.getState().setSessionMessages("s", []);
  applySessionRunSnapshot("s", runOf("running"));
  const detach = attachMainStream("s");
  await vi.waitUntil(() => tell);

  const bodies = asked.mock.calls.flatMap(([, options]) => (options?.body as { input: Watch }) ?? []);
  // The id is random for each watch, and a batch that names another one is dropped, so it has to
  // be read from the request that was sent.
  const { watcher } = bodies[0]!.input;
  const begin = { message_id: "m", role: "assistant", started_at: new Date().toISOString(), _seq: 1 };
  const message = { sessionId: "s", event: { type: "agent.stream.message_start", payload: begin } };
  const subagent = { subagent_run_id: "1", parent_tool_call_id: "c", label: "Prices", background: true };
  const started = { sessionId: "s", event: { type: "agent.stream.subagent_started", payload: subagent } };
  // Numbering starts at 1 after a fresh watch; a 2 here would count as a gap and start the watch
  // anew instead of delivering the messages.
  const payload = { session_id: "s", watcher, number: 1, messages: [message, started] };
  tell!({ type: "chat.session.stream", payload } as unknown as GatewayMessage);
  applySessionRunSnapshot("s", runOf("completed"));
  expect(useChatStore.getState().messagesBySessionId.s).toMatchObject([{ id: "m" }]);
  expect(useChatRuntimeStore.getState().openMessagesBySessionId.s).toEqual({});
  // it goes on there, and this window would never hear of its end
  expect(useChatRuntimeStore.getState().subagentRunsBySessionId.s).toEqual([]);
  detach();
});

// The first two rows have the same remote home, so only the local engine's `NOT_MINE` sends the
// second one on. In the third the home is local, nobody else is left to ask, and the refusal
// itself comes back.
test.each([
  ["a waiting message that this computer has", {}, "remote", [], "here"],
  ["one that it doesn't know", { code: "NOT_MINE" }, "remote", ["cancel_queued"], "there"],
  ["one that nobody knows", { code: "NOT_MINE" }, "local", [], "NOT_MINE"],
] as const)("%s is asked of whoever has it", async (_name, refusal, home, passedOn, expected) => {
  const cancelQueuedRun = async () => {
    if ("code" in refusal) throw refusal;
    return { cancelled: true, queuedRunIds: ["here"] };
  };
  window.Norvane = { agentEngine: { cancelQueuedRun } };
  const answer = { cancelled: true, queuedRunIds: ["there"] };
  // The reset drops calls recorded by the test before, which would otherwise appear among the
  // kinds compared at the end.
  const asked = vi.spyOn(apiService, "call").mockReset().mockResolvedValue(answer);
  const [desk, laptop] = ["desk", "laptop"].map((id) => ({ id, fingerprint: id }) as DeviceRecord);
  useDeviceStore.setState({ currentDevice: laptop!, devices: [desk!, laptop!] });
  const session = { id: "q", space_id: "w", target_device_id: home === "remote" ? "desk" : "laptop" };
  useChatStore.getState().upsertSessionInSpace("w", session as ChatSession);
  // Success and refusal both become one string, a run id or an error code, so that one expectation
  // fits all rows.
  const given = await askAgent("q", "cancelQueuedRun", { runId: "r" }).then(
    ({ queuedRunIds }) => queuedRunIds[0],
    ({ code }) => code,
  );
  expect(given).toBe(expected);
  expect(asked.mock.calls.map(([, options]) => (options!.body as CallElsewhere).kind)).toEqual(passedOn);
});

type Watch = CallsElsewhere["watch"]["input"];

const runOf = (status: RunStatus): RunState => ({
  run_id: "r",
  sequence: 1,
  revision: status === "running" ? 1 : 2,
  status,
  queue_depth: 0,
  state_changed_at: new Date().toISOString(),
});
