import { readFile, writeFile } from "node:fs/promises";
import { PDFDocument } from "@cantoo/pdf-lib";

/** One file with the pages of all these, in their order. */
export async function joinPdfs(paths: readonly string[], path: string) {
  const whole = await PDFDocument.create();
  for (const one of paths) {
    const document = await PDFDocument.load(await readFile(one));
    for (const page of await whole.copyPages(document, document.getPageIndices())) whole.addPage(page);
  }
  await writeFile(path, await whole.save());
}
