import { lazy } from "react";

/** What shows files of other programs. Each fills the height that it gets, and loads with the first file of its kind. */
export const XlsxViewer = lazy(() => import("./viewers/xlsx/xlsxViewer.tsx"));
export const DocxViewer = lazy(() => import("./viewers/docx/docxViewer.tsx"));
export const PdfViewer = lazy(() => import("./viewers/pdf/pdfViewer.tsx"));
export const PptxFilePreview = lazy(() => import("./viewers/pptx/pptxFilePreview.tsx"));
export const OfficeFilePreview = lazy(() => import("./viewers/office/officeFilePreview.tsx"));
