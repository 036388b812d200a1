/*
 * Runs the agent store against a fake host bridge that answers its requests from a small record of
 * agents. The record and the bridge are set up anew before each test, and the reset actions run
 * after it, because the store is shared by all tests here. A test can hold answers back to bring
 * about a certain order of arrival.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { permissionsOf, savePermission } from "./agentPermission.tsx";
import { type Agent, useAgentStore } from "./useAgentStore.ts";

/** The agents of each organisation, as the server has them. */
let server: Record<string, Agent[]>;
const preferences: (string | null)[] = [];
/**
 * While this is pending, the list of "o1" and PATCH requests wait for it; the list of "o2" never
 * does.
 */
let holdBack: Promise<void> | undefined;

const agent = (id: string, organization_id: string) => ({ id, name: id, organization_id }) as Agent;
const state = () => useAgentStore.getState();
const answer = (data: unknown) => ({ status: 200, headers: {}, data: { success: true, data } });

beforeEach(() => {
  server = { o1: [agent("own", "o1"), agent("second", "o1")], o2: [agent("other", "o2")] };
  preferences.length = 0;
  holdBack = undefined;
  // The user's id is part of the keys under which last used agents are noted, such as "me/o1".
  fillAccountsPort({ userId: () => "me" });
  window.Norvane = {
    async apiRequest({ url, method, body }: { url: string; method: string; body?: string | object }) {
      const organizationId = /organizations\/(\w+)\/agents/.exec(url)?.[1];
      const isSlow = organizationId === "o1" || method === "PATCH";
      if (isSlow) await holdBack;
      if (organizationId) return answer({ agents: server[organizationId], total: 2 });
      if (method === "PUT") {
        const changes = typeof body === "string" ? JSON.parse(body) : body;
        // The record itself stays as it was, so a second answer doesn't contain what the first
        // request changed unless the second request carries it, too.
        return answer({ ...server["o1"]!.find(({ id }) => url.includes(id)), ...changes });
      }
      // Whatever is neither a list nor a PUT is taken for a choice of model, so another kind of
      // request would need its own case above.
      const { model_id } = typeof body === "string" ? JSON.parse(body) : (body as { model_id: string });
      preferences.push(model_id);
      return answer(null);
    },
  } as never;
});
afterEach(async () => {
  delete window.Norvane;
  await runAllResetActions("logout");
});

test("people come back to the agent that they last worked with in an organisation", async () => {
  await state().selectDefaultAgent("o1");
  expect(state().selectedAgent?.id).toBe("own");
  state().selectAgent(server["o1"]![1]!);
  await state().selectDefaultAgent("o2");
  expect(state().selectedAgent?.id).toBe("other");
  // The selected agent belongs to "o2" and is dropped, so the noted "second" decides, not the
  // first in the list.
  await state().selectDefaultAgent("o1");
  expect(state().selectedAgent?.id).toBe("second");
  await runResetActions("organizationLost", "o1");
  expect([state().selectedAgent, Object.keys(state().agents)]).toEqual([null, ["other"]]);
});

test("a window stays with its agent, whoever works in another one", async () => {
  const [own, second] = server["o1"]!;
  state().selectAgent(second!);
  const lastUsedAgentIds = { "me/o1": own!.id, "me/o2": "other" };
  const newValue = JSON.stringify({ state: { lastUsedAgentIds }, version: 1 });
  localStorage.setItem("norvane-agent-store", newValue);
  // Browsers send this event only to the other windows, so the test sends it itself to act as one
  // of them.
  window.dispatchEvent(new StorageEvent("storage", { key: "norvane-agent-store", newValue }));

  await state().selectDefaultAgent("o1");
  // The other window has noted "own", but the agent selected here is looked for first.
  expect(state().selectedAgent?.id).toBe("second");
  state().selectAgent(second!);
  // Only the entry for "o1" is written; the one for "o2" that came from the other window remains.
  expect(state().lastUsedAgentIds).toEqual({ "me/o1": "second", "me/o2": "other" });
});

test("a late list takes nobody back to the last organisation's agent", async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  holdBack = promise;
  // Not awaited, since its list is held back. The choice for "o2" starts a newer selection, and
  // the late list is then dropped whole.
  const late = state().selectDefaultAgent("o1");
  await state().selectDefaultAgent("o2");
  resolve();
  await late;
  expect(state().selectedAgent?.id).toBe("other");
});

test("two permissions of an agent that are changed in a row both hold", async () => {
  await state().selectDefaultAgent("o1");
  const own = state().agents["own"]!;
  await Promise.all([savePermission(own, "shell", "block"), savePermission(own, "web", "confirm")]);
  expect(permissionsOf(state().agents["own"]!)).toEqual({ shell: "block", web: "confirm" });
});

test("of many choices of a model the last one reaches the server last", async () => {
  await state().selectDefaultAgent("o1");
  const { promise, resolve } = Promise.withResolvers<void>();
  holdBack = promise;
  // The store takes each choice at once, while the requests go through a queue. When the turn of
  // "b" comes the store already says "c", so nothing is sent for it.
  for (const modelId of ["a", "b", "c"]) state().setPreferredModel("own", modelId);
  expect(state().agents["own"]?.preferred_model_id).toBe("c");
  resolve();
  // setPreferredModel returns nothing to wait for, so the test looks until the last request has
  // arrived. Whether "a" was sent is left open.
  await vi.waitFor(() => expect(preferences.at(-1)).toBe("c"));
  expect(preferences).not.toContain("b");
});
