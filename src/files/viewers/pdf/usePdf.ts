import { getDocument, PasswordResponses, type PDFDocumentProxy, PDFWorker } from "pdfjs-dist";
import { useEffect, useRef, useState } from "react";
import { prepareWorker, takeWorker } from "./worker.ts";

/** The file's address, or its bytes. */
export type PdfFile = string | Uint8Array;

export interface LoadedPdf {
  /** The PDF that was read last; it may have been closed since. */
  pdf?: PDFDocumentProxy;
  error?: unknown;
  /** The file wants a password; `isWrong` after one that didn't fit. */
  lock?: { isWrong: boolean; open: (password: string) => void };
}

/** The address of a file that the build puts beside the page. */
const beside = (name: string) => new URL(name, document.baseURI).href;

/** Reads a PDF for as long as it is in sight. What has been drawn stays. */
export function usePdf(file: PdfFile): LoadedPdf {
  const [loaded, setLoaded] = useState<LoadedPdf & { file: PdfFile }>({ file });
  /** The password that was typed: whoever comes back to the pane has said it already. */
  const known = useRef<{ file: PdfFile; password: string }>(null);
  useEffect(() => {
    const { task, port, close } = openPdf(file);
    let isOver = false;
    const note = (next: LoadedPdf) => {
      if (!isOver) setLoaded({ file, ...next });
    };
    port.addEventListener("error", () => note({ error: new Error("the reader of PDFs can't be loaded") }));
    task.onPassword = (answer: (password: string) => void, reason: number) => {
      const isWrong = reason === PasswordResponses.INCORRECT_PASSWORD;
      if (!isWrong && known.current?.file === file) return answer(known.current.password);
      const open = (password: string) => {
        known.current = { file, password };
        answer(password);
      };
      return note({ lock: { isWrong, open } });
    };
    task.promise.then(
      (pdf) => note({ pdf }),
      (error: unknown) => note({ error }),
    );
    return () => {
      isOver = true;
      close();
      prepareWorker();
    };
  }, [file]);
  return loaded.file === file ? loaded : {};
}

/** Opens a PDF in a worker of its own, which ends with `close`. */
export function openPdf(file: PdfFile) {
  const port = takeWorker();
  const task = getDocument({
    // its types know none
    worker: new PDFWorker({ port } as object),
    // the worker takes the bytes away
    ...(typeof file === "string" ? { url: file } : { data: new Uint8Array(file) }),
    cMapUrl: beside("./cmaps/"),
    cMapPacked: true,
    standardFontDataUrl: beside("./standard_fonts/"),
    wasmUrl: beside("./wasm/"),
    iccUrl: beside("./iccs/"),
    useSystemFonts: hasUsualFonts(),
  });
  return { task, port, close: () => void task.destroy().finally(() => port.terminate()) };
}

/**
 * Whether this computer has the usual fonts. Without them, letters of another width would lie on each other: PDF.js
 * brings its own then.
 */
function hasUsualFonts(): boolean {
  const context = document.createElement("canvas").getContext("2d");
  const widthIn = (family: string) => {
    if (!context) return 0;
    context.font = `40px ${family}`;
    return context.measureText("Willow").width;
  };
  return ["Arial", "Helvetica"].some((name) => widthIn(`${name}, monospace`) !== widthIn("monospace"));
}
