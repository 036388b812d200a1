/** A file of an archive, as it lies there. */
export interface PackedFile {
  name: string;
  isPacked: boolean;
  bytes: Uint8Array<ArrayBuffer>;
}

/** Counts what comes out of an archive, whatever the archive says of itself. */
export interface Budget {
  bytes: number;
}

/**
 * The message about a file that would fill the memory, by which it is known, too, when it leaves workers and frames.
 */
export const UNPACKS_TO_TOO_MUCH = "The file unpacks to too much.";

/** Lists the files of an archive. Fails for what is no whole one. */
export function listArchive(archive: Uint8Array<ArrayBuffer>): PackedFile[] {
  try {
    return readList(archive);
  } catch (error) {
    throw error instanceof RangeError ? new Error("Corrupted zip: it leads out of itself.") : error;
  }
}

function readList(archive: Uint8Array<ArrayBuffer>): PackedFile[] {
  const view = new DataView(archive.buffer, archive.byteOffset, archive.byteLength);
  const end = findEnd(view);
  if (end < 0) throw new Error("Corrupted zip: it has no end.");
  const count = view.getUint16(end + 10, true);
  const files: PackedFile[] = [];
  let at = view.getUint32(end + 16, true);
  for (let number = 0; number < count; number++) {
    if (view.getUint32(at, true) !== 0x02014b50) throw new Error("Corrupted zip: its list is damaged.");
    const [flags, method] = [view.getUint16(at + 8, true), view.getUint16(at + 10, true)];
    const size = view.getUint32(at + 20, true);
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((place) =>
      view.getUint16(at + place, true),
    ) as [number, number, number];
    const head = view.getUint32(at + 42, true);
    const name = new TextDecoder().decode(archive.subarray(at + 46, at + 46 + nameLength));
    if (flags & 1 || ![0, 8].includes(method))
      throw new Error(`Invalid zip: "${name}" is packed in an unknown way.`);
    const start = head + 30 + view.getUint16(head + 26, true) + view.getUint16(head + 28, true);
    if (start + size > archive.length) throw new Error(`Corrupted zip: "${name}" is cut short.`);
    files.push({ name, isPacked: method === 8, bytes: archive.subarray(start, start + size) });
    at += 46 + nameLength + extraLength + commentLength;
  }
  return files;
}

/** Finds the end of an archive, behind which a comment may stand. */
function findEnd(view: DataView): number {
  const last = view.byteLength - 22;
  for (let at = last; at >= Math.max(0, last - 0xffff); at--)
    if (view.getUint32(at, true) === 0x06054b50) return at;
  return -1;
}

/** Piece after piece, so that a large file never lies in memory as a whole. */
async function* unpack({ isPacked, bytes }: PackedFile, budget: Budget): AsyncGenerator<Uint8Array> {
  if (!isPacked) {
    yield spend(bytes, budget);
    return;
  }
  const reader = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("deflate-raw")).getReader();
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read())
      yield spend(piece.value, budget);
  } finally {
    // whoever has read enough leaves the rest
    await reader.cancel().catch(() => undefined);
  }
}

export async function unpackWhole(file: PackedFile, budget: Budget): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  for await (const piece of unpack(file, budget)) pieces.push(piece);
  return joinBytes(pieces);
}

export function joinBytes(pieces: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}

export async function* unpackText(file: PackedFile, budget: Budget): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  for await (const piece of unpack(file, budget)) yield decoder.decode(piece, { stream: true });
  yield decoder.decode();
}

function spend(piece: Uint8Array, budget: Budget): Uint8Array {
  budget.bytes -= piece.length;
  if (budget.bytes < 0) throw new Error(UNPACKS_TO_TOO_MUCH);
  return piece;
}
