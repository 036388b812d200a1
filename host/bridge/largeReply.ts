import { on } from "node:events";
import { Worker } from "node:worker_threads";
import { isBytes, type Place, type Taken, takeOut, toBinaryFrame, viewBytes } from "#protocol/host/frames.ts";
import type { LargeReplyPart, Slice } from "#protocol/host/messages.ts";
import { UnreadJson } from "../core/unreadJson.ts";

/** A page reads so much JSON without missing a frame. */
const JSON_SLICE = 128 * 1024;
/** How large a slice of texts and bytes is, which are read faster. */
const PLAIN_SLICE = 1024 * 1024;

export type LargeReply = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

/** The parts of a large reply, each written when its turn comes; nothing for a reply that fits into a message. */
export function asLargeReply(reply: unknown): LargeReply | null {
  const found = takeLarge({ reply });
  if (found.taken.length === 0) return null;
  return found.taken.some(({ value }) => isUnread(value)) ? writeInWorker({ reply }) : writeParts(found);
}

interface Separated {
  rest: object;
  taken: Taken[];
}

export function takeLarge(message: object): Separated {
  return takeOut(message, (value, weight) => (weight > JSON_SLICE && isSliceable(value)) || isUnread(value));
}

const isSliceable = (value: unknown) => typeof value === "string" || Array.isArray(value) || isBytes(value);
const isUnread = (value: unknown) => value instanceof UnreadJson;

export function* writeParts({ rest, taken }: Separated): Generator<Uint8Array<ArrayBuffer>> {
  for (const [of, { value, weight }] of taken.entries()) {
    const whole = isBytes(value) ? viewBytes(value) : (value as string | unknown[]);
    const { length } = whole;
    const step = Array.isArray(whole) ? Math.ceil((length * JSON_SLICE) / weight) : PLAIN_SLICE;
    for (let start = 0; start < length; start += step) {
      yield* write({ of, slice: cut(whole, start, start + step), length });
    }
  }
  yield* write({ reply: rest, slicedAt: taken.map(({ at }) => at) });
}

const cut = (whole: Slice, start: number, end: number): Slice =>
  whole instanceof Uint8Array ? whole.subarray(start, end) : whole.slice(start, end);

function* write(part: LargeReplyPart) {
  const frame = toBinaryFrame(part);
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, frame.length);
  yield length;
  yield frame;
}

/** A reply in whose places JSON belongs that is still to be read. */
export interface Unread {
  rest: object;
  unread: { at: Place; bytes: Uint8Array }[];
}

async function* writeInWorker(message: object): AsyncGenerator<Uint8Array> {
  const { rest, taken } = takeOut(message, isUnread);
  const unread = taken.map(({ at, value }) => ({ at, bytes: (value as UnreadJson).bytes }));
  const worker = new Worker(new URL("./largeReplyWorker.ts", import.meta.url), {
    workerData: { rest, unread } satisfies Unread,
  });
  try {
    for await (const [part] of on(worker, "message", { close: ["exit"] })) yield part as Uint8Array;
  } finally {
    await worker.terminate();
  }
}
