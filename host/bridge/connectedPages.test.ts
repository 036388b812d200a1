/*
 * Drives the connected pages through a fake socket: an event emitter whose `send` decodes each
 * frame into `received`, while `say` encodes a message and emits it as if the page had sent it.
 * One test follows events to a single listening page and past its closing; the other follows a
 * large reply from its announcement to its last frame and joins the slices again.
 */
import { EventEmitter } from "node:events";
import { Readable } from "node:stream";
import { expect, test } from "vitest";
import type { WebSocket } from "ws";
import { fromFrame, toFrame } from "#protocol/host/frames.ts";
import type { HostMessage, PageMessage } from "#protocol/host/messages.ts";
import { UnreadJson } from "../core/unreadJson.ts";
import { createConnectedPages, type Page } from "./connectedPages.ts";

/** A page whose messages the test writes and reads. */
function connect(pages: ReturnType<typeof createConnectedPages>, reply?: unknown) {
  const received: HostMessage[] = [];
  const socket = Object.assign(new EventEmitter(), {
    bufferedAmount: 0,
    send: (frame: string | Uint8Array) => received.push(fromFrame(frame) as HostMessage),
  });
  let page: Page | undefined;
  pages.connect(socket as unknown as WebSocket, (connected) => {
    page = connected;
    return async () => reply;
  });
  const say = (message: PageMessage) => {
    const frame = toFrame(message);
    // The last argument is the `isBinary` flag of ws: text arrives as a buffer too, and only the
    // flag tells the two apart.
    socket.emit("message", Buffer.from(frame), typeof frame !== "string");
  };
  return { page: page!, socket, received, say };
}

test("an event for one page reaches no other, and shows when the page falls behind", () => {
  const pages = createConnectedPages("files");
  const [watching, other, deaf] = [connect(pages), connect(pages), connect(pages)];
  for (const { say } of [watching, other]) say({ type: "listen", channel: "system:onResume" });
  for (const { page } of [watching, deaf]) pages.emitTo(page, "system:onResume", 1);
  // Each page has had its hello. Only `watching` gets the event as well: `other` listens but isn't
  // addressed, and `deaf` is addressed but doesn't listen.
  expect([watching, other, deaf].map(({ received }) => received.length)).toEqual([2, 1, 1]);

  watching.socket.bufferedAmount = 9_000;
  expect(watching.page.unsentBytes).toBe(9_000);
  watching.socket.emit("close");
  pages.emitTo(watching.page, "system:onResume", 2);
  expect(watching.received).toHaveLength(2);
});

test.each([
  ["as it is", (records: object[]) => records],
  ["unread", (records: object[]) => new UnreadJson(Buffer.from(JSON.stringify(records)))],
])("a large answer that comes %s goes a road of its own, in steps, and only once", async (_how, given) => {
  const records = Array.from({ length: 5_000 }, (_, id) => ({ id, name: "record ".repeat(40) }));
  const film = Buffer.alloc(3 * 1024 * 1024, 7);
  const pages = createConnectedPages("files");
  const { received, say } = connect(pages, { ok: true, data: { records: given(records), film } });
  say({ type: "call", id: 1, channel: "a", args: [] });
  await new Promise(setImmediate);

  const told = received.at(-1);
  if (told?.type !== "large-reply") throw new Error(`came as "${told?.type}"`);
  const written = (await Readable.from(pages.takeLargeReply(told.key) ?? []).toArray()) as Uint8Array[];
  expect(pages.takeLargeReply(told.key)).toBeUndefined();

  // Four bytes with its length go ahead of each frame, so the frames themselves stand at the odd
  // places.
  const frames = written.filter((_, index) => index % 2 === 1);
  const parts = frames.map((frame) => fromFrame(frame) as { of: number; slice: unknown[] | Uint8Array });
  // `of` is an index into the last part's `slicedAt`: 0 for the records, 1 for the film.
  const sliced = (wanted: number) => parts.flatMap(({ of, slice }) => (of === wanted ? [slice] : []));
  expect(sliced(0).length).toBeGreaterThan(5);
  expect(sliced(0).flat()).toEqual(records);
  expect(Buffer.concat(sliced(1) as Uint8Array[]).equals(film)).toBe(true);
  // The outer `reply` is the field of the last part, the inner one the wrapper put round the
  // answer before it is taken apart; the places in `slicedAt` start from that wrapper.
  expect(parts.at(-1)).toEqual({
    reply: { reply: { ok: true, data: { records: null, film: null } } },
    slicedAt: [
      ["reply", "data", "records"],
      ["reply", "data", "film"],
    ],
  });
});
