import { late } from "#src/ui/late.ts";
import { prepareWorker } from "./viewers/pdf/worker.ts";

/** What shows files of other programs. Each fills the height that it gets, and loads with the first file of its kind. */
export const XlsxViewer = late(() => import("./viewers/xlsx/xlsxViewer.tsx"));
export const DocxViewer = late(() => import("./viewers/docx/docxViewer.tsx"));
export const PdfViewer = late(() => {
  prepareWorker();
  return import("./viewers/pdf/pdfViewer.tsx");
});
export const PptxFilePreview = late(() => import("./viewers/pptx/pptxFilePreview.tsx"));
export const OfficeFilePreview = late(() => import("./viewers/office/officeFilePreview.tsx"));
