import { API_CONFIG } from "#src/services/apiConfig.ts";
import { resolveCodeLanguage } from "./codeLanguage.ts";

/** How a file shows. A "file" has only its name and a button that saves it. */
export type PreviewKind =
  | "image"
  | "video"
  | "audio"
  | "pdf"
  | "docx"
  | "xlsx"
  | "pptx"
  | "csv"
  | "txt"
  | "json"
  | "md"
  | "file";

export interface PreviewKindMatch {
  previewKind: PreviewKind;
  /** What decided on the kind. */
  confidence: "mime" | "filename" | "url";
}

export interface FileFacts {
  mimeType?: string | undefined;
  filename?: string | undefined;
  url?: string | undefined;
}

/**
 * The type counts for more than the name, and the name for more than the address. But plain text may be Markdown or JSON,
 * which servers often don't know.
 */
export function resolvePreviewKind({
  mimeType = "",
  filename = "",
  url = "",
}: FileFacts): PreviewKindMatch | undefined {
  const type = mimeType.split(";")[0]!.trim().toLowerCase();
  const byType = BY_TYPE.get(type);
  const byName = kindOfName(filename.trim());
  const byAddress = kindOfEnding(pathOf(url.trim()));
  const isFiner = (kind: PreviewKind | undefined) => kind === "md" || kind === "json";
  if (type === "text/plain" && byName && isFiner(byName))
    return { previewKind: byName, confidence: "filename" };
  if (type === "text/plain" && !byName && byAddress && isFiner(byAddress))
    return { previewKind: byAddress, confidence: "url" };
  if (byType) return { previewKind: byType, confidence: "mime" };
  if (byName) return { previewKind: byName, confidence: "filename" };
  return byAddress && { previewKind: byAddress, confidence: "url" };
}

export type PreviewRoute = ({ kind: "preview" } & PreviewKindMatch) | { kind: "browser" | "unknown" };

export interface PreviewHints {
  url: string;
  filename?: string | undefined;
  mimeType?: string | undefined;
  /** The id of a stored file. */
  assetId?: string | undefined;
  forceBrowser?: boolean | undefined;
}

/** Whether an address leads to a file that shows here, or to a page for the browser. */
export function resolvePreviewRoute(hints: PreviewHints): PreviewRoute {
  const url = hints.url.trim();
  if (hints.forceBrowser) return { kind: "browser" };
  if (!/^(https?|data|blob|norvane-file):/i.test(url)) return { kind: "unknown" };
  const mimeType = hints.mimeType?.trim() || /^data:([^;,]+)/i.exec(url)?.[1];
  const found = resolvePreviewKind({ mimeType, filename: hints.filename, url });
  const isPage =
    found?.confidence === "url" && !hints.assetId && isElsewhere(url) && PAGES.has(found.previewKind);
  return found && !isPage ? { kind: "preview", ...found } : { kind: "browser" };
}

/**
 * The kinds of files whose names are often those of pages about them on the web, such as "README.md" or "photo.jpg".
 */
const PAGES = new Set<PreviewKind>(["image", "txt", "json", "md", "csv"]);

/** Whether an address leads elsewhere: loading it tells somebody outside Norvane who looks at what. */
export function isElsewhere(url: string): boolean {
  return /^https?:/i.test(url) && URL.parse(url)?.origin !== URL.parse(API_CONFIG.baseURL)?.origin;
}

/** "report.pdf" of ".../report.pdf?expires=1"; empty where the address names no file. */
export function fileNameFromUrl(url: string): string {
  const last = /^(data|blob):/i.test(url) ? "" : pathOf(url).split("/").at(-1)!;
  try {
    return decodeURIComponent(last);
  } catch {
    return last;
  }
}

const pathOf = (url: string): string => URL.parse(url)?.pathname ?? url;

const ENDINGS: Record<Exclude<PreviewKind, "file">, string> = {
  image: "png jpg jpeg gif webp avif bmp ico svg",
  video: "mp4 m4v webm mov ogv",
  audio: "mp3 m4a aac ogg oga opus wav flac",
  pdf: "pdf",
  docx: "docx",
  xlsx: "xlsx xlsm ods",
  pptx: "pptx",
  csv: "csv tsv",
  txt: "txt log",
  json: "json",
  md: "md markdown mdx",
};

const OFFICE = "application/vnd.openxmlformats-officedocument";
const TYPES: Record<Exclude<PreviewKind, "file">, string> = {
  image:
    "image/png image/jpeg image/gif image/webp image/avif image/bmp image/x-icon image/vnd.microsoft.icon image/svg+xml",
  video: "video/mp4 video/webm video/ogg video/quicktime",
  audio:
    "audio/mpeg audio/mp4 audio/aac audio/ogg audio/opus audio/wav audio/x-wav audio/webm audio/flac audio/x-flac",
  pdf: "application/pdf",
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  pptx: `${OFFICE}.presentationml.presentation`,
  csv: "text/csv text/tab-separated-values",
  txt: "text/plain",
  json: "application/json",
  md: "text/markdown text/x-markdown",
};

const kindsBy = (words: typeof ENDINGS) =>
  new Map(
    Object.entries(words).flatMap(([kind, all]) => all.split(" ").map((word) => [word, kind as PreviewKind])),
  );
const BY_ENDING = kindsBy(ENDINGS);
const BY_TYPE = kindsBy(TYPES);

const kindOfEnding = (path: string) => BY_ENDING.get(/\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? "");

/** The kind of a file by its name, also of code, which on the web is mostly a page. */
const kindOfName = (name: string): PreviewKind | undefined =>
  kindOfEnding(name) ?? (resolveCodeLanguage(name) === "plaintext" ? undefined : "txt");
