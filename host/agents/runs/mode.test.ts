import { expect, test } from "vitest";
import type { AgentMode } from "#protocol/agent/operations.ts";
import { modeOfRun } from "./mode.ts";
import { NEWS } from "../models/contextBlock.ts";

test.each<
  [
    what: string,
    sent: AgentMode,
    triggeredBy: string | undefined,
    inForce: AgentMode,
    mode: AgentMode,
    isFromElsewhere?: true,
  ]
>([
  ["a waiting message follows a stricter mode", "agent", undefined, "plan", "plan"],
  ["a waiting message keeps the stricter mode that it was sent in", "ask", undefined, "agent", "ask"],
  ["news follow the conversation", "plan", NEWS, "agent", "agent"],
  ["news follow the conversation into a stricter mode", "agent", NEWS, "ask", "ask"],
  ["news of what another device has begun keep its stricter mode", "plan", NEWS, "agent", "plan", true],
])("%s", (_what, agentMode, triggeredBy, inForce, mode, isFromElsewhere) => {
  const options = {
    clientMessageId: "m",
    organizationId: "o",
    agentMode,
    ...(triggeredBy && { triggeredBy }),
    ...(isFromElsewhere && { isFromElsewhere }),
  };
  expect(modeOfRun({ options }, inForce)).toBe(mode);
});
