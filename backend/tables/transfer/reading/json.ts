import { type FileCell, type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";

/**
 * Reads a list of objects, each a record with the names of its columns. Also a list that lies in an object, and records
 * that keep their cells in `fields`, as tables themselves are told.
 */
export function readJson(text: string, take: TakeRow): FileFacts {
  const records = recordsIn(parseJson(text));
  const places = new Map<string, number>();
  for (const record of records)
    for (const name of Object.keys(record)) if (!places.has(name)) places.set(name, places.size);
  take([...places.keys()], 0);
  for (const [index, record] of records.entries()) {
    const cells: FileCell[] = Array.from(places, () => null);
    for (const [name, value] of Object.entries(record)) cells[places.get(name)!] = value ?? null;
    if (take(cells, index + 1) === false) break;
  }
  return { sheetNames: [], sheetName: null, problems: [], hasTypes: true };
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch (error) {
    throw new UnreadFile("FILE_DAMAGED", error);
  }
}

type JsonRecord = Readonly<Record<string, FileCell | undefined>>;

function recordsIn(value: unknown): JsonRecord[] {
  const list = Array.isArray(value)
    ? value
    : isObject(value)
      ? Object.values(value).find((member) => Array.isArray(member) && member.some(isObject))
      : undefined;
  if (!Array.isArray(list)) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
  const records = list.filter(isObject).map((item) => (isObject(item.fields) ? item.fields : item));
  if (records.length === 0) throw new UnreadFile("FILE_EMPTY");
  return records;
}

export const isObject = (value: unknown): value is JsonRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value);
