import { extname } from "node:path";
import { ATTACHMENTS } from "../permissions/describeCall.ts";

/** What helps an agent on that wanted to read a file which is no text. `named` is the path as it gave it. */
export function wayToRead(named: string, size: number): string {
  const way = WAYS[extname(named).toLowerCase()];
  return way
    ? way(inCommand(named))
    : `This is no text file (${size} bytes). A command such as \`file\` may tell what it is.`;
}

const PDF = (file: string) =>
  `This is a PDF. \`pdftotext -layout ${file} -\` prints its text; if there is none, it was scanned: \`pdftoppm -r 100 -png ${file} page\` makes pictures for read_file.`;
const SHEET = (file: string) =>
  `This is a spreadsheet. Python with openpyxl reads it: \`python3 -c 'import openpyxl, sys; [print(sheet.title, *row, sep="\\t") for sheet in openpyxl.load_workbook(sys.argv[1], data_only=True) for row in sheet.values]' ${file}\`.`;
const zipped = (kind: string, part: string) => (file: string) =>
  `This is ${kind}. \`unzip -p ${file} ${part}\` prints its text as XML.`;
const old = (kind: string, now: string) => (file: string) =>
  `This is ${kind} of an old form. \`soffice --headless --convert-to ${now} ${file}\` makes one that can be read.`;

const WAYS: Record<string, (file: string) => string> = {
  ".pdf": PDF,
  ".docx": zipped("a Word document", "word/document.xml"),
  ".odt": zipped("a text document", "content.xml"),
  ".ods": zipped("a spreadsheet", "content.xml"),
  ".pptx": zipped("a presentation", "'ppt/slides/slide*.xml'"),
  ".xlsx": SHEET,
  ".xlsm": SHEET,
  ".doc": old("a Word document", "docx"),
  ".xls": old("a spreadsheet", "xlsx"),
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
