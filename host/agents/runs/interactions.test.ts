import { expect, it, vi } from "vitest";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import type { RunRef } from "../contracts.ts";
import { createInteractionLine } from "./interactions.ts";

type ApprovalScope = ApprovalAction["allowed_scopes"][number];

const RUN = { runId: "r", traceId: "t", session: { sessionId: "s" }, options: {} } as unknown as RunRef;

it.each<[offered: ApprovalScope[], given: ApprovalScope | undefined, counts: ApprovalScope]>([
  [["once"], "always", "once"],
  [["once", "thread"], "always", "once"],
  [["once", "thread"], "thread", "thread"],
  [["once", "thread", "always"], "always", "always"],
  [["once", "thread", "always"], undefined, "once"],
])("where %j is offered, the answer %s counts as %s", async (allowed_scopes, scope, counts) => {
  const emit = vi.fn();
  const line = createInteractionLine({ emit, keep: async () => undefined, onWaiting: () => undefined });
  const action = {
    request_id: "a",
    tool_call_id: "c",
    tool_name: "delete_file",
    tool_input: {},
    decision_reason: { type: "destructive_in_workspace_ask" as const, path: "/w/a" },
    risk_level: "high" as const,
    workspace_zone: "inside" as const,
    allowed_scopes,
  };
  const asking = line.ask(
    RUN,
    { kind: "approval", actions: [action], messageId: "m" },
    new AbortController().signal,
  );
  await vi.waitFor(() => expect(emit).toHaveBeenCalled());
  line.decide(emit.mock.calls[0]![0].payload.batch_id, [
    { requestId: "a", outcome: "approve", ...(scope && { scope }) },
  ]);
  expect(await asking).toMatchObject({ decisions: [{ outcome: "approve", scope: counts }] });
});
