/*
 * Runs the window's realtime client against a real test backend, through a link that can be cut
 * and restored. The client's callbacks write into one list, `heard`, whose contents and length
 * show which connections, loads and messages came through. The steps build on each other: first
 * user, interruption, departure, then a second user in the same window.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { IM_CHANNEL } from "#protocol/im.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { openCuttableLink } from "../../tests/cuttableLink.ts";

type Link = Awaited<ReturnType<typeof openCuttableLink>>;

let backend: TestBackend;
let link: Link;

beforeEach(async () => {
  for (const level of ["info", "debug", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  backend = await startTestBackend();
  link = await openCuttableLink(backend.url);
  // The client modules are imported inside the test, so this stub with the link's address is in
  // place before any of them loads.
  vi.stubGlobal("window", {
    __norvaneEnvironment: { BUILD_CENTRIFUGO_WS_URL: `${link.url}/connection/websocket` },
  });
});
afterEach(async () => {
  await runAllResetActions("logout");
  await link.close();
  await backend.close();
  vi.unstubAllGlobals();
});

test("the window hears its conversations and sees its people, also after an interruption", async () => {
  const { fillAccountsPort } = await import("#src/services/accountsPort.ts");
  const { apiService } = await import("#src/services/api.ts");
  const im = await import("#src/realtime/imClient.ts");
  const { useIMStatusStore } = await import("#src/realtime/imStatus.ts");
  const [ann, bob] = [await backend.signUp(), await backend.signUp()];
  backend.messaging.judgeChannels("chat", () => true);
  backend.messaging.judgeChannels("space", (_who, id) => id === "s");
  const heard = new Array<string>();
  im.fillIMPort({
    onChatSubscribed: (conversationId) => void heard.push(`load ${conversationId}`),
    onChatPublication: (conversationId, { type }) => void heard.push(`${conversationId}: ${type}`),
    onConnected: () => void heard.push("connected"),
  });
  // Goes in as an ordinary backend event with a topic, so it takes the same way through the
  // channels as a real message.
  const say = (type: string) =>
    backend.events.publish({ type, payload: {}, audience: { topic: IM_CHANNEL.chat("c") } });
  const people = () => im.useSpacePresenceStore.getState().connectionsBySpace["s"];

  fillAccountsPort({ userId: () => ann.id });
  apiService.setAuthToken(ann.token);
  im.subscribeChat("c");
  expect(im.subscribeSpace("s")).toBe(false);
  await im.reconnectCentrifugo();
  await vi.waitFor(() => expect(heard).toEqual(["connected", "load c"]));
  // Two subscriptions and one withdrawal leave one interest, so the space stays watched. Ann
  // counts once, because connections are counted and not subscriptions.
  expect([im.subscribeSpace("s"), im.subscribeSpace("s")]).toEqual([true, true]);
  im.unsubscribeSpace("s");
  await vi.waitFor(() => expect(people()).toEqual({ [ann.id]: 1 }));

  link.takeDown();
  await vi.waitFor(() => expect(useIMStatusStore.getState().status).toBe("connecting"));
  // Said while the link is down, so it can only be heard if it is delivered after the return.
  say("im.message");
  expect(people()).toEqual({ [ann.id]: 1 });
  link.restore();
  await vi.waitFor(() => expect(heard).toHaveLength(5), { timeout: 5_000 });
  // Two entries from before the cut, plus a second "connected", a second "load c" and the message
  // make five. Sorting removes any dependence on the order in which the last three arrive.
  expect(heard.sort()).toEqual(["c: im.message", "connected", "connected", "load c", "load c"]);
  expect(people()).toEqual({ [ann.id]: 1 });

  im.unsubscribeSpace("s");
  await vi.waitFor(() => expect(people()).toEqual({}));

  // the next user of the window is none of them
  await runAllResetActions("logout");
  fillAccountsPort({ userId: () => bob.id });
  apiService.setAuthToken(bob.token);
  await im.reconnectCentrifugo();
  await vi.waitFor(() => expect(useIMStatusStore.getState().status).toBe("connected"));
  // The chat judge admits everybody, so Bob's silence has to come from his window no longer being
  // subscribed to "c". The pause gives a stray message time to arrive.
  say("im.message");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(heard.slice(5)).toEqual(["connected"]);
});
