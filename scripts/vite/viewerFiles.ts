import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type { Plugin } from "vite";
import { FRAME_SCRIPT } from "../../protocol/host/content.ts";
import { bundleScript } from "./bundleScript.ts";

/** What PDF.js loads by itself, when a file needs it: tables of Chinese letters, fonts, decoders of scans, colours. */
const PDF_FOLDERS = ["cmaps", "standard_fonts", "wasm", "iccs"];
const PDF_WORKER = "pdf.worker.min.mjs";

const DOCX_FRAME = join(import.meta.dirname, "../../src/files/viewers/docx/frame.ts");

/** Puts beside the pages what viewers of files load by fixed names. */
export function viewerFiles(): Plugin {
  return {
    name: "norvane-viewer-files",
    apply: "build",
    async generateBundle() {
      const pdf = join(dirname(createRequire(import.meta.url).resolve("pdfjs-dist")), "..");
      const emit = (fileName: string, source: Uint8Array | string) =>
        this.emitFile({ type: "asset", fileName, source });
      emit(PDF_WORKER, readFileSync(join(pdf, "build", PDF_WORKER)));
      for (const folder of PDF_FOLDERS)
        for (const name of readdirSync(join(pdf, folder)))
          emit(`${folder}/${name}`, readFileSync(join(pdf, folder, name)));
      const { code, modules } = await bundleScript(DOCX_FRAME);
      emit(FRAME_SCRIPT, code);
      for (const file of modules) this.addWatchFile(file);
    },
  };
}
