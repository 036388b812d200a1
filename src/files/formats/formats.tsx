/*
 * Builds the table that tells which viewer draws a file, by its ending or its whole name. An entry
 * can draw from a path on this computer, from bytes already at hand, or from both, and may limit
 * how many bytes it takes. Special formats come first; the remaining endings of code and plain
 * text are gathered into one last entry. Text and media viewers are imported when they are first
 * needed.
 */
import { useState } from "react";
import { late } from "#src/ui/late.ts";
import { codeEndings } from "../codeLanguage.ts";
import { toLocalFileUrl } from "../localFileUrl.ts";
import { DocxViewer, OfficeFilePreview, PdfViewer, PptxFilePreview, XlsxViewer } from "../viewers.ts";
import type { MediaKind } from "./mediaView.tsx";
import type { FilePreviewProps, LocalFilePreviewFormat } from "./registry.ts";

const MEGABYTE = 1024 * 1024;

/**
 * Both text viewers lie in this module. Importing it a second time gives the module already
 * loaded, so they share one download.
 */
const loadTexts = () => import("./textPreview.tsx");
/**
 * The viewer is a named export, so it is handed on as the default one.
 */
const TextFilePreview = late(async () => ({ default: (await loadTexts()).TextFilePreview }));
const TextBytesPreview = late(async () => ({ default: (await loadTexts()).TextBytesPreview }));
const LocalMediaPreview = late(async () => ({
  default: (await import("./mediaView.tsx")).LocalMediaPreview,
}));

/** Formats of texts, which are read to their beginning, so that none is too large. */
const text = (fileType: string, extensions: string): LocalFilePreviewFormat => ({
  fileType,
  extensions: extensions.split(" "),
  renderPreview: (props) => <TextFilePreview {...props} />,
  renderBinaryPreview: (props) => <TextBytesPreview {...props} />,
});

/** Formats of films and sound, which are played from where they lie, however long they are. */
const media = (fileType: MediaKind, extensions: string): LocalFilePreviewFormat => ({
  fileType,
  extensions: extensions.split(" "),
  // There is no way to draw from bytes here, as the player needs a path.
  renderPreview: (props) => <LocalMediaPreview kind={fileType} {...props} />,
});

/**
 * An ending listed here is kept out of the general text entry at the end, so adding one moves its
 * files to the special viewer.
 */
const SPECIAL: readonly LocalFilePreviewFormat[] = [
  text("html", ".html .htm"),
  text("markdown", ".md .markdown .mdx"),
  text("csv", ".csv .tsv"),
  text("json", ".json .jsonc .json5"),
  media("image", ".png .jpg .jpeg .gif .webp .avif .bmp .ico .svg"),
  media("video", ".mp4 .m4v .webm .mov .ogv"),
  media("audio", ".mp3 .m4a .aac .ogg .oga .opus .wav .flac"),
  {
    fileType: "pdf",
    extensions: [".pdf"],
    renderPreview: (props) => <LocalPdfPreview {...props} />,
    // PdfViewer writes "filename" in one word, so the name is taken out and passed on separately.
    renderBinaryPreview: ({ fileName, ...rest }) => (
      <PdfViewer {...rest} filename={fileName} showDownload={false} />
    ),
    maxBinaryPreviewBytes: 100 * MEGABYTE,
  },
  {
    fileType: "docx",
    extensions: [".docx"],
    renderPreview: (props) => <DocxViewer {...props} />,
    renderBinaryPreview: (props) => <DocxViewer {...props} />,
    maxBinaryPreviewBytes: 50 * MEGABYTE,
  },
  {
    fileType: "xlsx",
    extensions: [".xlsx", ".xlsm", ".ods"],
    renderPreview: (props) => <XlsxViewer {...props} />,
    renderBinaryPreview: (props) => <XlsxViewer {...props} />,
    maxBinaryPreviewBytes: 100 * MEGABYTE,
  },
  {
    fileType: "pptx",
    extensions: [".pptx"],
    renderPreview: ({ fileName, ...rest }) => <PptxFilePreview {...rest} filename={fileName} />,
    renderBinaryPreview: ({ fileName, ...rest }) => <PptxFilePreview {...rest} filename={fileName} />,
    maxBinaryPreviewBytes: 100 * MEGABYTE,
  },
  {
    fileType: "office",
    extensions: [".odt", ".odp", ".rtf", ".doc", ".xls", ".ppt"],
    renderPreview: (props) => <OfficeFilePreview {...props} />,
    renderBinaryPreview: (props) => <OfficeFilePreview {...props} />,
    maxBinaryPreviewBytes: 100 * MEGABYTE,
  },
];

/** A PDF of this computer. Drawn anew, it shows the file as it is then. */
function LocalPdfPreview({ filePath, fileName, className }: FilePreviewProps) {
  // The time is taken once, when the component is first drawn. Later renders keep the address and
  // don't load the PDF again; a newly mounted one gets another address.
  const [openedAt] = useState(() => Date.now());
  return (
    <PdfViewer
      fileUrl={toLocalFileUrl(filePath, openedAt)}
      filename={fileName}
      showDownload={false}
      {...(className && { className })}
    />
  );
}

/**
 * Needed so that no ending has two entries: if the code endings include ".json", it is dropped
 * from the text entry and stays with "json".
 */
const taken = SPECIAL.flatMap(({ extensions }) => extensions);
/**
 * An ending may occur twice in this list; the set below removes the repetition. They are then
 * joined with spaces, because text() splits its argument there.
 */
const written = [".txt", ".log", ".diff", ".patch", ...codeEndings()];

/** What this room draws by itself. Each viewer loads with its first file. */
export const FORMATS: readonly LocalFilePreviewFormat[] = [
  ...SPECIAL,
  {
    ...text("text", [...new Set(written)].filter((extension) => !taken.includes(extension)).join(" ")),
    fileNames: ["Dockerfile", "Makefile", "LICENSE", "README", ".gitignore", ".env"],
  },
];
