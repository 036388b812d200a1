/*
 * Checks the helpers behind the composer's controls: how context sizes and model groups read,
 * which open tabs become references, and how agent modes are stepped, remembered and queued. The
 * mode tests work on the real stores and replace only the server call and the host bridge.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { CatalogModel } from "#protocol/api/llm.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { apiService } from "#src/services/api.ts";
import { contextRegistry, type ContextTabItem } from "#src/shell/contextRegistry.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { stepAgentMode, useAgentMode } from "./agentMode.tsx";
import { contextSize, groupModelsByProvider } from "./models.ts";
import { buildOpenTabContextItems } from "../references/buildOpenTabContextItems.ts";

// 131,072 is 128 times 1,024 and 128,000 is 128 times 1,000, yet both must read 128K. A single
// divisor would fail: 1,024 makes 125 of the second.
test.each([
  [131_072, "128K"],
  [128_000, "128K"],
  [8_192, "8K"],
  [200_000, "200K"],
  [1_048_576, "1M"],
  [1_500_000, "1.5M"],
])("a context window of %i reads as %s", (tokens, size) => {
  expect(contextSize(tokens)).toBe(size);
});

test("models of one service stand together, in the catalogue's order", () => {
  // The first letter serves as the provider, so b comes before a because it appears first, not by
  // alphabet.
  const models = ["b1", "a1", "b2"].map((id) => ({ id, provider_id: id[0] }) as CatalogModel);
  expect(groupModelsByProvider(models).map((group) => group.map(({ id }) => id))).toEqual([
    ["b1", "b2"],
    ["a1"],
  ]);
});

test("an agent can be pointed to open tabs that allow it, once each, the one in sight first", () => {
  const register = (type: string, refType?: string) =>
    contextRegistry.register({
      type,
      appId: type,
      renderPane: () => null,
      ...(refType && {
        attachToChat: { refType, buildRef: ({ id }) => ({ resourceId: id, label: id }) },
      }),
    });
  // Two tab types share the reference type "file", which lets two tabs point to the same
  // reference; the terminal has none and must be left out.
  register("text", "file");
  register("picture", "file");
  register("terminal");
  const tabs = ["text:a", "terminal:t", "picture:a", "text:b"].map((tabKey): ContextTabItem => {
    const [type = "", id = ""] = tabKey.split(":");
    return { tabKey, type, id };
  });
  const items = Object.fromEntries(tabs.map((tab) => [tab.tabKey, tab]));
  const refs = buildOpenTabContextItems(
    { activeKey: "text:b", order: Object.keys(items), items },
    { id: "s", name: "Shop" },
  );
  // text:b is active and leads. text:a and picture:a both become file:a, which may stand only
  // once.
  expect(refs.map(({ id, spaceName }) => [id, spaceName])).toEqual([
    ["file:b", "Shop"],
    ["file:a", "Shop"],
  ]);
});

test("an agent's next task begins in the mode that was chosen for its last one", async () => {
  useAgentStore.setState({ selectedAgent: { id: "a" } as Agent });
  await stepAgentMode({ scopeKey: "conversation:draft:w", sessionId: null });
  // With the draft gone, only the habit kept for agent a can still supply "plan".
  useDraftMessageStore.getState().forgetDraftMessage("conversation:draft:w");
  const { result } = renderHook(() => useAgentMode({ scopeKey: "conversation:draft:w", sessionId: null }));
  expect(result.current).toBe("plan");
  // Agent b has no habit yet, so the mode falls back to "agent".
  act(() => useAgentStore.setState({ selectedAgent: { id: "b" } as Agent }));
  expect(result.current).toBe("agent");
});

test("quick steps through the modes leave none out, and one that the server refuses changes nothing", async () => {
  const place = { scopeKey: "conversation:s", sessionId: "s" };
  const mode = () => useChatStore.getState().getSessionById("s")!.agent_mode;
  const session = { id: "s", space_id: "w", agent_mode: "agent" } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  const call = vi.spyOn(apiService, "call").mockResolvedValue(session);
  const notifyModeSwitched = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("Norvane", { agentEngine: { notifyModeSwitched } });
  // Both steps start before either has finished. Without the queue the second would also see
  // "agent" and ask for "plan" again.
  await Promise.all([stepAgentMode(place), stepAgentMode(place)]);
  expect(notifyModeSwitched.mock.calls).toMatchObject([
    [{ sessionId: "s", toMode: "plan" }],
    [{ sessionId: "s", toMode: "ask" }],
  ]);
  expect(call.mock.calls.map(([, options]) => options)).toMatchObject([
    { body: { agent_mode: "plan" } },
    { body: { agent_mode: "ask" } },
  ]);
  expect(mode()).toBe("ask");

  // The failure is caught and logged inside the step, so the console is silenced and the await
  // below does not throw.
  vi.spyOn(console, "error").mockReturnValue();
  call.mockRejectedValue(new Error("No server here"));
  await stepAgentMode(place);
  expect(mode()).toBe("ask");
});
