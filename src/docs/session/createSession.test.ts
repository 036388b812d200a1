import { expect, test, vi } from "vitest";
import { createSession } from "./createSession.ts";
import { type LiveRoad, takeLiveRoad } from "./liveRoad.ts";

vi.mock("./liveRoad.ts", () => ({ takeLiveRoad: vi.fn() }));

test("a document that is closed while it connects doesn't stay connected", async () => {
  const connected = Promise.withResolvers<LiveRoad>();
  vi.mocked(takeLiveRoad).mockReturnValue(connected.promise);
  const road = { end: vi.fn(), follow: vi.fn() };
  const ended = createSession("d", "o").end();
  connected.resolve(road as unknown as LiveRoad);
  await ended;
  await vi.waitFor(() => expect(road.end).toHaveBeenCalledOnce());
  expect(road.follow).not.toHaveBeenCalled();
});
