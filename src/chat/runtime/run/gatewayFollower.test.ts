/*
 * Catches the handler that `followGateway` registers for a reconnect, calls it by hand and looks
 * at which sessions have their messages read.
 */
import { expect, test, vi } from "vitest";
import { getGateway } from "#src/realtime/gateway.ts";
import { setSessionMessageSource } from "../sessionMessages.ts";
import { attachMainStream } from "../sessionStreams.ts";
import { useChatStore } from "../useChatStore.ts";
import { followGateway } from "./gatewayFollower.ts";

test("after a break every conversation on screen catches up, and none that was left", async () => {
  const reconnected = vi.spyOn(getGateway(), "onReconnectedEvent").mockReturnValue();
  const read = vi.fn(async (_sessionId: string) => ({ newCount: 0, changed: false }));
  setSessionMessageSource(read);
  followGateway();
  useChatStore.setState({ currentSessionId: "current" });
  const leave = ["current", "beside", "left", "subagent:x"].map((id) => attachMainStream(id));
  // "left" was on screen but is detached before the break ends; "subagent:x" stays attached and is
  // still passed over. The reads start only after the run checks, hence the waiting.
  leave[2]!();
  reconnected.mock.calls[0]![0]();
  await vi.waitFor(() => expect(read.mock.calls.map(([id]) => id)).toEqual(["current", "beside"]));
  for (const end of leave) end();
});
