import { readFile, writeFile } from "node:fs/promises";
import { ParseSpeeds, PDFDocument } from "@cantoo/pdf-lib";

export interface PrintedDeck {
  path: string;
  title: string;
  /** Of its pages as they were drawn, in pixels. */
  width: number;
  height: number;
}

const POINTS_PER_PIXEL = 0.75;
/** Wide as a sheet of paper that lies. */
const WIDTH_MM = 297;
const POINTS_PER_MM = 72 / 25.4;

/** Gives a printed deck its title and the size of its pages. A thread does it: large decks take a while. */
export default async function finishPrintedDeck({ path, title, width, height }: PrintedDeck): Promise<void> {
  // nobody else waits in this thread: the library needn't pause
  const file = await PDFDocument.load(await readFile(path), {
    updateMetadata: false,
    parseSpeed: ParseSpeeds.Fastest,
  });
  if (title) {
    file.setTitle(title, { showInWindowTitleBar: true });
    file.setAuthor("Norvane Slides");
    file.setSubject("");
  }
  const [across, down] = [width * POINTS_PER_PIXEL, height * POINTS_PER_PIXEL];
  const scale = (WIDTH_MM * POINTS_PER_MM) / across;
  for (const page of file.getPages()) {
    // it was printed on paper that is a little longer
    const below = page.getHeight() - down;
    page.translateContent(0, -below);
    page.scaleContent(scale, scale);
    page.scaleAnnotations(scale, scale);
    page.setSize(across * scale, down * scale);
  }
  await writeFile(path, await file.save({ objectsPerTick: Infinity }));
}
