import { createLogger } from "#src/services/log.ts";
import type { PdfFile } from "./usePdf.ts";

const log = createLogger("Files");
let frame: HTMLIFrameElement | undefined;

/** The browser's own viewer prints it as it was made, all pages. */
export async function printPdf(file: PdfFile): Promise<void> {
  try {
    const bytes = typeof file === "string" ? await (await fetch(file)).arrayBuffer() : file;
    const address = URL.createObjectURL(new Blob([bytes as BlobPart], { type: "application/pdf" }));
    frame?.remove();
    const next = document.createElement("iframe");
    next.style.cssText = "position:fixed;width:0;height:0;border:0;visibility:hidden";
    next.src = address;
    next.addEventListener("load", () => {
      next.contentWindow?.focus();
      next.contentWindow?.print();
      URL.revokeObjectURL(address);
    });
    document.body.append(next);
    // the dialog may stay open for long: the next one takes its place
    frame = next;
  } catch (error) {
    log.warn("a PDF can't be printed:", error);
  }
}
