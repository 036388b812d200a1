/*
 * Runs withRulesChanged against a faked list and a faked host, to see which confirmations are
 * carried over to an agent's new rules.
 */
import { afterEach, expect, test, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { withRulesChanged } from "./trackers.ts";

afterEach(() => {
  vi.restoreAllMocks();
  delete window.Norvane;
});

test("who changes an agent's rules goes on trusting the automations that they trusted, and no others", async () => {
  const tracker = (id: string, agent_id: string) => ({
    id,
    agent_id,
    workspace_id: "w",
    instructions: id,
    status: "active",
  });
  const events = [tracker("trusted", "a"), tracker("changed elsewhere", "a"), tracker("another's", "b")];
  vi.spyOn(apiService, "call").mockResolvedValue({ events, has_more: false });
  let rules = "Old";
  // Holds the rules under which each automation was confirmed, so a confirmation lapses as soon as
  // the rules differ. One without an entry never counts.
  const confirmed = new Map([
    ["trusted", "Old"],
    ["another's", "Old"],
  ]);
  window.Norvane = {
    agentEngine: {
      isAutomationConfirmed: async ({ id }: { id: string }) => ({ isConfirmed: confirmed.get(id) === rules }),
      confirmAutomation: async ({ id }: { id: string }) => (confirmed.set(id, rules), { success: true }),
    },
  } as never;
  // The rules change inside the callback, so confirmations asked for only afterwards would all be
  // false.
  await withRulesChanged({ id: "a", organization_id: "o" }, async () => (rules = "New"));
  expect([...confirmed]).toEqual([
    ["trusted", "New"],
    ["another's", "Old"],
  ]);
});
