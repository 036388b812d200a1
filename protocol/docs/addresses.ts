import { ASSET_PREFIX, type DocumentNode } from "./nodes.ts";

/** Which addresses and colours may stand in a document. None of them runs code. */

/** Addresses without a scheme stay within the document or lead to a file beside it. */
export function isLinkTarget(address: unknown): address is string {
  return (
    typeof address === "string" && schemeOf(address, /^(https?|mailto|tel|ftp|norvane|norvane-file|file)$/)
  );
}

export function isImageSource(address: unknown): address is string {
  if (typeof address !== "string") return false;
  return /^data:image\//i.test(address) || schemeOf(address, /^(https?|blob|norvane-file)$/);
}

/** Whether an address is that of an old HTML block, which has one of its own. */
export function isHtmlBlockSource(address: unknown): address is string {
  return typeof address === "string" && /^(https?|blob):/i.test(address.trim());
}

export function isColor(color: unknown): color is string {
  return typeof color === "string" && COLOR.test(color.trim());
}

const COLOR = /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/a-z]+\)|var\(--[\w-]+\))$/i;

/** What a picture is stored as; "" when it has neither an address nor a file. */
export function imageSource({ attrs = {} }: DocumentNode): string {
  const source = typeof attrs.src === "string" ? attrs.src.trim() : "";
  return source || (attrs.fileId ? `${ASSET_PREFIX}${String(attrs.fileId)}` : "");
}

/** The address that plays a video in a frame, whichever way the person copied it. */
export function youtubeEmbedAddress(address: unknown): string | null {
  const url = typeof address === "string" ? URL.parse(address.trim()) : null;
  if (!url || !/^(www\.|m\.|music\.)?(youtube(-nocookie)?\.com|youtu\.be)$/.test(url.hostname)) return null;
  const [first = "", second = ""] = url.pathname.split("/").slice(1);
  const isShort = url.hostname === "youtu.be";
  const id = isShort ? first : /^(embed|shorts|live|v)$/.test(first) ? second : url.searchParams.get("v");
  if (!id || !/^[\w-]{6,}$/.test(id)) return null;
  const start = parseInt(url.searchParams.get("start") ?? url.searchParams.get("t") ?? "", 10);
  return `https://www.youtube-nocookie.com/embed/${id}${start > 0 ? `?start=${start}` : ""}`;
}

function schemeOf(address: string, allowed: RegExp): boolean {
  // browsers skip these, also within "java\nscript:"
  // oxlint-disable-next-line no-control-regex
  const read = address.replace(/[\u0000-\u0020]/g, "");
  const [, scheme] = /^([a-z][a-z\d+.-]*):/i.exec(read) ?? [];
  if (!read) return false;
  // "notes.md:12" and "C:\notes.md" are files
  return !scheme || allowed.test(scheme.toLowerCase()) || /^([a-z]:[\\/]|[\w.-]+\.\w+:\d)/i.test(read);
}
