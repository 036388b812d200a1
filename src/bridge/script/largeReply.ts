/*
 * Reads a streamed answer of length-prefixed frames. `readFrames` cuts the byte stream into
 * frames, and each frame holds either a slice of a large value or, last, the reply itself. Slices
 * gather in `wholes` by their number `of`, and the reply's `slicedAt` tells where the finished
 * values are put back.
 */
import { fromFrame, putBack } from "#protocol/host/frames.ts";
import { HOST_PATHS, PAGE_KEY, type LargeReplyPart, type Slice } from "#protocol/host/messages.ts";

/** How long the page may read without a look at what else there is to do. */
const BREATH_MS = 8;

/** Fetches a large reply and puts it together in small steps, so that the page goes on moving meanwhile. */
export async function fetchLargeReply(key: string, pageKey: string): Promise<unknown> {
  const headers = { "X-Reply-Key": key, [PAGE_KEY.HEADER]: pageKey };
  const response = await fetch(HOST_PATHS.REPLY, { method: "POST", headers });
  if (!response.ok || !response.body)
    throw new Error(`The desktop host has lost its answer (${response.status}).`);

  const wholes: Whole[] = [];
  let breathedAt = performance.now();
  for await (const frame of readFrames(response.body.getReader())) {
    const part = fromFrame(frame) as LargeReplyPart;
    if ("reply" in part) {
      const taken = part.slicedAt.map((at, of) => ({ at, value: wholes[of]?.finish() }));
      return (putBack(part.reply, taken) as { reply: unknown }).reply;
    }
    // `startWhole` looks at the first slice only to choose how to gather; `add` is what stores it.
    (wholes[part.of] ??= startWhole(part.slice, part.length)).add(part.slice);
    if (performance.now() - breathedAt < BREATH_MS) continue;
    // A timer rather than a resolved promise, because only a new task lets the page handle input
    // and paint in between.
    await new Promise((resolve) => setTimeout(resolve));
    breathedAt = performance.now();
  }
  throw new Error("The answer of the desktop host broke off.");
}

async function* readFrames(reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>) {
  let chunks: Uint8Array<ArrayBuffer>[] = [];
  let available = 0;
  /** Reads on in the answer; nothing at its end. */
  const read = async (length: number) => {
    // A stream that ends inside a frame gives null and the rest is dropped; without a final reply,
    // `fetchLargeReply` then throws.
    while (available < length) {
      const { value } = await reader.read();
      if (!value) return null;
      chunks.push(value);
      available += value.length;
    }
    // Chunks of 3 and 5 bytes and a `read(4)`: both are joined to 8, the first 4 returned, the
    // other 4 kept. A single chunk is used without copying.
    const joined = chunks.length === 1 ? chunks[0]! : joinBytes(chunks, available);
    chunks = [joined.subarray(length)];
    available -= length;
    return joined.subarray(0, length);
  };

  for (;;) {
    const length = await read(4);
    // The length is four bytes, highest first: 0, 0, 1, 0 means 256. `byteOffset` is needed
    // because `length` is a view into a larger buffer.
    const frame = length && (await read(new DataView(length.buffer, length.byteOffset).getUint32(0)));
    if (!frame) return;
    yield frame;
  }
}

function joinBytes(chunks: Uint8Array[], length: number): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(length);
  let end = 0;
  for (const chunk of chunks) {
    joined.set(chunk, end);
    end += chunk.length;
  }
  return joined;
}

/** An answer that grows from its slices. */
interface Whole {
  add(slice: Slice): void;
  finish(): Slice;
}

function startWhole(first: Slice, length: number): Whole {
  if (first instanceof Uint8Array) {
    const whole = new Uint8Array(length);
    let end = 0;
    return {
      add(slice) {
        whole.set(slice as Uint8Array, end);
        end += slice.length;
      },
      finish: () => whole,
    };
  }
  const slices: Slice[] = [];
  return {
    add: (slice) => void slices.push(slice),
    // `flat` undoes one level, the slicing, so items that are arrays themselves stay whole.
    finish: () => (typeof first === "string" ? slices.join("") : (slices as unknown[][]).flat()),
  };
}
