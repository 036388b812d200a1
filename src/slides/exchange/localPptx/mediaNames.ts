/** What a file is by the ending of its name. */

const IMAGES = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  svg: "image/svg+xml",
  webp: "image/webp",
  bmp: "image/bmp",
  tif: "image/tiff",
  tiff: "image/tiff",
};
const VIDEOS = {
  mp4: "video/mp4",
  m4v: "video/mp4",
  mov: "video/quicktime",
  webm: "video/webm",
  ogv: "video/ogg",
  avi: "video/x-msvideo",
  wmv: "video/x-ms-wmv",
  mpeg: "video/mpeg",
  mpg: "video/mpeg",
};
const SOUNDS = {
  mp3: "audio/mpeg",
  m4a: "audio/mp4",
  aac: "audio/aac",
  wav: "audio/wav",
  ogg: "audio/ogg",
  oga: "audio/ogg",
  flac: "audio/flac",
  wma: "audio/x-ms-wma",
};

const MEDIA_MIME_TYPES: Readonly<Record<string, string>> = { ...IMAGES, ...VIDEOS, ...SOUNDS };

export const mimeTypeForExtension = (extension: string | undefined): string =>
  (extension && Object.hasOwn(MEDIA_MIME_TYPES, extension) && MEDIA_MIME_TYPES[extension]) ||
  "application/octet-stream";

export type MediaKind = "image" | "audio" | "video" | "unknown";

/**
 * The kind of a file within a PowerPoint file, by how the page refers to it and by its ending; whichever says that it
 * is a picture counts most.
 */
export function classifyMediaKind(relationshipType: string, extension: string | undefined): MediaKind {
  const [type, ending] = [relationshipType.toLowerCase(), extension?.toLowerCase() ?? ""];
  if (type.includes("/image") || Object.hasOwn(IMAGES, ending)) return "image";
  if (type.includes("/audio") || Object.hasOwn(SOUNDS, ending)) return "audio";
  if (type.includes("/video") || Object.hasOwn(VIDEOS, ending)) return "video";
  return "unknown";
}

/** The name of a file without what may stand behind it in an address. */
export const fileNameOfTarget = (target: string): string =>
  target.trim().split("#")[0]!.split("?")[0]!.split("/").at(-1)!;

export function fileExtensionOf(path: string): string | undefined {
  const name = fileNameOfTarget(path);
  const ending = name.includes(".") ? name.split(".").at(-1)!.trim().toLowerCase() : "";
  return ending || undefined;
}
