/**
 * How a message crosses the bridge's websocket: as JSON in a text frame, or, when bytes are anywhere in it, in a
 * binary frame: the length of the JSON in four bytes, the JSON, the bytes. They arrive as `Uint8Array`.
 */
export function toFrame(message: object): string | Uint8Array<ArrayBuffer> {
  const { rest, taken } = takeOut(message, isBytes);
  if (taken.length === 0) return JSON.stringify(message);

  const contents = taken.map(({ value }) => viewBytes(value as ArrayBuffer | ArrayBufferView));
  const places = taken.map(({ at }, index): BytesPlace => ({ at, length: contents[index]!.length }));
  const json = new TextEncoder().encode(JSON.stringify({ message: rest, places }));
  const frame = new Uint8Array(
    contents.reduce((end, { length }) => end + length, LENGTH_BYTES + json.length),
  );
  new DataView(frame.buffer).setUint32(0, json.length);
  frame.set(json, LENGTH_BYTES);
  let end = LENGTH_BYTES + json.length;
  for (const bytes of contents) {
    frame.set(bytes, end);
    end += bytes.length;
  }
  return frame;
}

export function fromFrame(frame: string | ArrayBuffer | ArrayBufferView): unknown {
  if (typeof frame === "string") return JSON.parse(frame);
  const bytes = viewBytes(frame);
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
  let end = LENGTH_BYTES + length;
  const { message, places } = JSON.parse(new TextDecoder().decode(bytes.subarray(LENGTH_BYTES, end))) as {
    message: object;
    places: BytesPlace[];
  };
  return putBack(
    message,
    // copies, because a view would hold the whole frame, and show it in its buffer
    places.map((place) => ({ at: place.at, value: bytes.slice(end, (end += place.length)) })),
  );
}

const LENGTH_BYTES = 4;

/** The names and indexes that lead to a value. */
export type Place = (string | number)[];

interface BytesPlace {
  at: Place;
  length: number;
}

export interface Taken {
  at: Place;
  value: unknown;
  /** Roughly how much JSON it makes, or how many bytes it has. */
  weight: number;
}

/**
 * Takes values out of a message, inner ones first, and leaves null in their places. The message itself stays
 * whole: only what leads to them is copied.
 */
export function takeOut<Message extends object>(
  message: Message,
  isTaken: (value: unknown, weight: number) => boolean,
): { rest: Message; taken: Taken[] } {
  const taken: Taken[] = [];
  const at: Place = [];
  let total = 0;

  const visit = (value: unknown): unknown => {
    const before = total;
    const rest = visitInside(value);
    const weight = total - before;
    if (!isTaken(rest, weight)) return rest;
    taken.push({ at: [...at], value: rest, weight });
    total = before;
    return null;
  };

  const visitInside = (value: unknown): unknown => {
    total += weigh(value);
    if (typeof value !== "object" || value === null || isBytes(value) || "toJSON" in value) return value;
    if (value instanceof Blob) throw new TypeError("A blob can't cross the bridge; send its bytes.");
    let copy: Record<string | number, unknown> | undefined;
    const visitMember = (name: string | number) => {
      const member = (value as Record<string | number, unknown>)[name];
      at.push(name);
      const rest = visit(member);
      at.pop();
      if (rest === member) return;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string | number, unknown>;
      copy[name] = rest;
    };
    if (Array.isArray(value)) for (let index = 0; index < value.length; index++) visitMember(index);
    else for (const name of Object.keys(value)) visitMember(name);
    return copy ?? value;
  };

  return { rest: visitInside(message) as Message, taken };
}

/** Changes `message`. Only the places that `takeOut` left are filled, whatever the other side names. */
export function putBack(message: object, taken: Pick<Taken, "at" | "value">[]): object {
  for (const { at, value } of taken.toReversed()) {
    const way = [...at];
    const name = way.pop();
    let owner: unknown = message;
    for (const step of way) owner = ownMember(owner, step);
    if (name === undefined || ownMember(owner, name) !== null) throw new Error("There is no place for this.");
    (owner as Record<string | number, unknown>)[name] = value;
  }
  return message;
}

function ownMember(owner: unknown, name: string | number): unknown {
  if (typeof owner !== "object" || owner === null || !Object.hasOwn(owner, name)) return undefined;
  return (owner as Record<string | number, unknown>)[name];
}

const MEMBER_WEIGHT = 8;

function weigh(value: unknown): number {
  if (typeof value === "string") return value.length + MEMBER_WEIGHT;
  return isBytes(value) ? value.byteLength : MEMBER_WEIGHT;
}

export const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  typeof value === "object" && (ArrayBuffer.isView(value) || value instanceof ArrayBuffer);

export function viewBytes(value: ArrayBuffer | ArrayBufferView): Uint8Array {
  return ArrayBuffer.isView(value)
    ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    : new Uint8Array(value);
}
