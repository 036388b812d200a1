import { keyedQueue } from "#src/services/flow.ts";
import { openPdf } from "./viewers/pdf/usePdf.ts";

/** How long reading a PDF may take, as a hostile file may hold up its reader for ever. */
const MAX_MS = 10_000;

/** One after another: each reader takes some memory. */
const inTurn = keyedQueue();

/** The first page as a picture. */
export const drawFirstPage = (file: Uint8Array, width: number): Promise<string> =>
  inTurn("", () => draw(file, width));

async function draw(file: Uint8Array, width: number): Promise<string> {
  const { task, port, close } = openPdf(file);
  const failed = new Promise<never>((_, reject) => {
    const fail = (why: string) => () => reject(new Error(why));
    setTimeout(fail("the file takes too long"), MAX_MS);
    port.addEventListener("error", fail("the reader of PDFs can't be loaded"));
    task.onPassword = fail("the file wants a password");
  });
  const paint = async () => {
    const page = await (await task.promise).getPage(1);
    const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width });
    const canvas = document.createElement("canvas");
    canvas.width = Math.floor(viewport.width);
    // a tile shows its upper part
    canvas.height = Math.min(Math.floor(viewport.height), width);
    await page.render({ canvas, viewport }).promise;
    return canvas.toDataURL("image/webp", 0.85);
  };
  try {
    return await Promise.race([paint(), failed]);
  } finally {
    close();
  }
}
