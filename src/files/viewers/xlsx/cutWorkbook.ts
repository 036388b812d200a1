import { zipSync } from "fflate";
import { asksForCalculation } from "#protocol/sheets/workOut.ts";
import { type CutSheet, cutSheet } from "./cutSheet.ts";
import { mapSheetPathsByName } from "./sheetPaths.ts";
import {
  type Budget,
  joinBytes,
  listArchive,
  type PackedFile,
  UNPACKS_TO_TOO_MUCH,
  unpackText,
  unpackWhole,
} from "../../archive.ts";

export interface CutWorkbook {
  /** An archive of the same form, without what nobody reads here. */
  archive: Uint8Array;
  /** The sheets by their names. */
  sheets: Map<string, CutSheet>;
}

/** The largest workbook that is read, unpacked, however small the archive is. */
const MAX_UNPACKED_BYTES = 2 * 1024 ** 3;
/** What the reader gets takes many times as much memory. */
const MAX_KEPT_BYTES = 80 * 1024 ** 2;

/** A reader that takes files whole needs gigabytes for large workbooks: it gets only what will be seen. */
export async function cutWorkbook(bytes: Uint8Array<ArrayBuffer>): Promise<CutWorkbook> {
  const files = new Map(listArchive(bytes).map((file) => [file.name, file]));
  const budget: Budget = { bytes: MAX_UNPACKED_BYTES };
  const room: Budget = { bytes: MAX_KEPT_BYTES };
  const kept: Record<string, Uint8Array> = {};
  const readWhole = async (file: PackedFile | undefined) => {
    return new TextDecoder().decode(file && (kept[file.name] = await unpackWhole(file, room)));
  };

  const workbook = await readWhole(files.get("xl/workbook.xml"));
  const paths = mapSheetPathsByName(workbook, await readWhole(files.get("xl/_rels/workbook.xml.rels")));
  const isUncalculated = asksForCalculation(workbook);
  const sheets = new Map<string, CutSheet>();
  for (const [name, path] of paths) {
    const file = files.get(path);
    if (!file) continue;
    // something is left for those that come after it
    const own: Budget = { bytes: room.bytes / 4 };
    const sheet = await cutSheet(unpackText(file, budget), own, isUncalculated);
    sheets.set(name, sheet);
    kept[path] = joinBytes(sheet.pieces);
    room.bytes -= kept[path].length;
  }
  const texts = files.get(SHARED_TEXTS);
  const lastText = Math.max(-1, ...[...sheets.values()].map(({ lastSharedText }) => lastSharedText));
  if (texts)
    kept[SHARED_TEXTS] = new TextEncoder().encode(await cutTexts(unpackText(texts, budget), lastText));

  const hasSheets = sheets.size > 0;
  for (const file of files.values())
    if (!(file.name in kept) && (hasSheets ? NEEDED.test(file.name) : !file.name.endsWith("/")))
      await readWhole(file);
  const styles = kept[STYLES];
  if (styles) kept[STYLES] = new TextEncoder().encode(quoteSigns(new TextDecoder().decode(styles)));
  return { archive: zipSync(kept, { level: 0 }), sheets };
}

const STYLES = "xl/styles.xml";

/**
 * The reader gives up on a format with a sign that it doesn't know, such as that of yuan, and shows the bare number; of a
 * day with unquoted points it shows the American order.
 */
const quoteSigns = (styles: string): string =>
  styles.replace(/ formatCode="[^"]*"/g, (format) => {
    const isOfDays = /[dy]/i.test(format.slice(" formatCode=".length).replace(QUOTED, ""));
    return format.replace(QUOTED_OR_SIGN, (part, sign?: string, point?: string) =>
      sign || (point && isOfDays) ? `\\${part}` : part,
    );
  });

const QUOTED = /&quot;.*?&quot;|\[[^\]]*\]|\\.|General/giu;
/** A point before zeros begins the parts of a second. */
const QUOTED_OR_SIGN = /&quot;.*?&quot;|\[[^\]]*\]|\\.|([^\x20-\x7e€])|(\.(?!0))/gu;

const SHARED_TEXTS = "xl/sharedStrings.xml";
/** Parts of the file that the reader misses where the workbook names them. */
const NEEDED =
  /^(\[Content_Types\]\.xml|_rels\/\.rels|docProps\/[^/]+|xl\/(persons\/)?(?!calcChain)[^/]+\.xml)$/;

/** The list of texts, up to the last one in use. */
async function cutTexts(text: AsyncIterable<string>, last: number): Promise<string> {
  const begin = /<(\w+:)?si(?=[\s/>])/g;
  let [read, from, count] = ["", 0, 0];
  for await (const piece of text) {
    read += piece;
    begin.lastIndex = from;
    for (let found = begin.exec(read); found; found = begin.exec(read)) {
      if (count > last) return `${read.slice(0, found.index)}</${found[1] ?? ""}sst>`;
      count++;
      from = begin.lastIndex;
    }
    if (read.length > MAX_KEPT_BYTES) throw new Error(UNPACKS_TO_TOO_MUCH);
  }
  return read;
}
