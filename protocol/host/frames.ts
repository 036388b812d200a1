/**
 * How a message crosses the bridge's websocket: as JSON in a text frame, or, when bytes are anywhere in it, in a
 * binary frame: the length of the JSON in four bytes, the JSON, the bytes. They arrive as `Uint8Array`.
 */
export function toFrame(message: object): string | Uint8Array<ArrayBuffer> {
  const { rest, taken } = takeOut(message, isBytes);
  return taken.length > 0 ? writeBinary(rest, taken) : JSON.stringify(message);
}

export function toBinaryFrame(message: object): Uint8Array<ArrayBuffer> {
  const { rest, taken } = takeOut(message, isBytes);
  return writeBinary(rest, taken);
}

function writeBinary(rest: object, taken: Taken[]): Uint8Array<ArrayBuffer> {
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

  const visit = (value: object): unknown => {
    if (!Array.isArray(value) && !isRecord(value)) return visitOther(value);
    const names = Array.isArray(value) ? null : Object.keys(value);
    const members = value as Record<string | number, unknown>;
    const count = names?.length ?? (value as unknown[]).length;
    let copy: typeof members | undefined;
    for (let index = 0; index < count; index++) {
      const name = names ? names[index]! : index;
      const member = members[name];
      const before = total;
      total += MEMBER_WEIGHT;
      let rest = member;
      if (typeof member === "string") total += member.length;
      else if (typeof member === "object" && member !== null) {
        at.push(name);
        rest = visit(member);
        at.pop();
      } else continue;

      if (isTaken(rest, total - before)) {
        taken.push({ at: [...at, name], value: rest, weight: total - before });
        total = before;
        rest = null;
      }
      if (rest === member) continue;
      copy ??= (names ? { ...value } : [...(value as unknown[])]) as typeof members;
      copy[name] = rest;
    }
    return copy ?? value;
  };

  const visitOther = (value: object): object => {
    if (value instanceof Blob) throw new TypeError("A blob can't cross the bridge; send its bytes.");
    if (isBytes(value)) total += value.byteLength;
    return value;
  };

  return { rest: visit(message) as Message, taken };
}

/** What is written member by member; anything else, such as a date, writes itself. */
function isRecord(value: object): boolean {
  const kind: unknown = Object.getPrototypeOf(value);
  return (
    kind === Object.prototype ||
    kind === null ||
    !("toJSON" in value || isBytes(value) || value instanceof Blob)
  );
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

/** A name or a number, roughly. */
const MEMBER_WEIGHT = 8;

export const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  typeof value === "object" && (ArrayBuffer.isView(value) || value instanceof ArrayBuffer);

export function viewBytes(value: ArrayBuffer | ArrayBufferView): Uint8Array {
  return ArrayBuffer.isView(value)
    ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    : new Uint8Array(value);
}
