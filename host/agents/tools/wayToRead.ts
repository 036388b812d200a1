import { extname } from "node:path";
import { ATTACHMENTS } from "../permissions/describeCall.ts";

/** What helps an agent on that wanted to read a file which is no text. `named` is the path as it gave it. */
export function wayToRead(named: string, size: number): string {
  const way = WAYS[extname(named).toLowerCase()];
  return way
    ? way(inCommand(named))
    : `This is no text file (${size} bytes). A command such as \`file\` may tell what it is.`;
}

/** How to read a PDF that was scanned. */
export const wayToSee = (named: string): string =>
  `Where there is pdftoppm, \`pdftoppm -r 100 -png ${inCommand(named)} page\` makes pictures of its pages for read_file.`;

const SHEET = () =>
  "This is a workbook. import_table_file with preview shows its sheets, columns and first rows; without preview it makes a table of them, which sql_query reads.";
const old = (kind: string, now: string) => (file: string) =>
  `This is ${kind} of an old form. \`soffice --headless --convert-to ${now} ${file}\` makes one that can be read.`;

const WAYS: Record<string, (file: string) => string> = {
  ".ods": SHEET,
  ".pptx": () =>
    "This is a presentation. import_resource makes one of Norvane of it, which read_slides and view_slide show.",
  ".xlsx": SHEET,
  ".xlsm": SHEET,
  ".doc": old("a Word document", "docx"),
  ".xls": SHEET,
  ".ppt": old("a presentation", "pptx"),
  ".heic": (file) =>
    `This is a photograph of a phone. \`heif-convert ${file} photo.jpg\` makes a picture for read_file.`,
};

/** What people attached lies elsewhere for commands. */
function inCommand(named: string): string {
  const attached = named.startsWith(`${ATTACHMENTS}/`) && named.slice(ATTACHMENTS.length + 1);
  return attached ? `"$ATTACHMENTS"/${quoted(attached)}` : quoted(named);
}

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
