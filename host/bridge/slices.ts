import { isBytes, type Taken, takeOut, viewBytes } from "#protocol/host/frames.ts";
import type { HostMessage, Slice } from "#protocol/host/messages.ts";

/** A page reads so much JSON without missing a frame. */
const JSON_SLICE = 128 * 1024;
/** Texts and bytes are read faster. */
const PLAIN_SLICE = 1024 * 1024;

type Reply = Extract<HostMessage, { type: "reply" }>;

/**
 * Nothing for a reply that goes in one message. Of a large one, the lists, texts and bytes that make it so go
 * ahead in slices; the reply itself comes last.
 */
export function sliceReply(reply: Reply): Iterator<HostMessage> | null {
  const { rest, taken } = takeOut(reply, (value, weight) => weight > JSON_SLICE && isSliceable(value));
  return taken.length > 0 ? writeSlices(rest, taken) : null;
}

const isSliceable = (value: unknown) => typeof value === "string" || Array.isArray(value) || isBytes(value);

function* writeSlices(rest: Reply, taken: Taken[]): Generator<HostMessage> {
  for (const [index, { value, weight }] of taken.entries()) {
    const whole = isBytes(value) ? viewBytes(value) : (value as string | unknown[]);
    const length = Array.isArray(whole) ? Math.ceil((whole.length * JSON_SLICE) / weight) : PLAIN_SLICE;
    for (let start = 0; start < whole.length; start += length) {
      yield { type: "slice", id: rest.id, of: index, slice: cut(whole, start, start + length) };
    }
  }
  yield { ...rest, slicedAt: taken.map(({ at }) => at) };
}

const cut = (whole: Slice, start: number, end: number): Slice =>
  whole instanceof Uint8Array ? whole.subarray(start, end) : whole.slice(start, end);
