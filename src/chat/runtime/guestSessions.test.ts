import { expect, test, vi } from "vitest";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { followGuestSession } from "./guestSessions.ts";
import { useChatStore } from "./useChatStore.ts";

// Keeps the module's real exports but lets the test replace them one by one.
vi.mock("#src/realtime/topics.ts", { spy: true });

test("a colleague sees changed words far above the newest messages", async () => {
  const said = (id: string, content: string) =>
    ({ id, role: "user", content, created_at: "2027-01-02T10:00:00Z", metadata: {} }) as const;
  // Set when followGuestSession subscribes, so edited can be called only after that.
  let tell: ((message: GatewayMessage) => void) | undefined;
  vi.mocked(subscribeGatewayTopic).mockImplementation((_topic, { onEvent }) => {
    tell = onEvent;
    return () => undefined;
  });
  const messages = [said("old", "Two offers"), said("new", "Thanks")];
  useChatStore.getState().setSessionMessages("s", messages as never);
  const read = vi
    .spyOn(apiService, "call")
    .mockResolvedValue({ messages: [said("old", "Three offers")], has_more: false, total: 2 });
  followGuestSession("s", "share");
  const edited = (message_id: string) =>
    tell!({
      type: "session.guest.edited",
      payload: { session_id: "s", message_id },
    } as unknown as GatewayMessage);
  edited("old");
  await vi.waitFor(() =>
    expect(useChatStore.getState().messagesBySessionId.s!.map(({ content }) => content)).toEqual([
      "Three offers",
      "Thanks",
    ]),
  );
  // what isn't in the window needs no reading
  const { length } = read.mock.calls;
  edited("unknown");
  // The id is looked up before anything asynchronous begins, so the count can be compared at once.
  expect(read).toHaveBeenCalledTimes(length);
});
