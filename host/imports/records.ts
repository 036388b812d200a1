import { isRecord } from "#protocol/values.ts";

const MAX_LINE_BYTES = 16 * 1024 * 1024;
const LINE_END = 10;

/**
 * The JSON objects of a file that holds one a line. A line that is broken or longer than any conversation has is left out,
 * and takes no more room than the others.
 */
export async function* recordsIn(chunks: AsyncIterable<Buffer>): AsyncGenerator<Record<string, unknown>> {
  let parts: Buffer[] = [];
  let length = 0;
  const take = (part: Buffer) => {
    length += part.length;
    if (length <= MAX_LINE_BYTES) parts.push(part);
    else parts = [];
  };
  const end = () => {
    const record = length <= MAX_LINE_BYTES ? parse(Buffer.concat(parts)) : null;
    parts = [];
    length = 0;
    return record;
  };
  for await (const chunk of chunks) {
    let start = 0;
    for (let at = chunk.indexOf(LINE_END); at >= 0; at = chunk.indexOf(LINE_END, start)) {
      take(chunk.subarray(start, at));
      start = at + 1;
      const record = end();
      if (record) yield record;
    }
    take(chunk.subarray(start));
  }
  const last = end();
  if (last) yield last;
}

function parse(line: Buffer): Record<string, unknown> | null {
  if (line.length === 0) return null;
  try {
    return asRecord(JSON.parse(line.toString("utf8")));
  } catch {
    return null;
  }
}

export const asRecord = (value: unknown): Record<string, unknown> | null => (isRecord(value) ? value : null);
