import { isUtf8 } from "node:buffer";
import { promisify } from "node:util";
import { brotliDecompress, gunzip } from "node:zlib";
import { FormData } from "undici";
import type { ApiProxyRequest, BinaryBody, MultipartEntry } from "#protocol/host/http.ts";
import { parseJson, UnreadJson } from "../core/unreadJson.ts";
import { type HttpAnswer, MAX_ANSWER_BYTES } from "./client.ts";

/** How large a body of JSON is that takes the host longer than a frame of its pages. */
const LARGE_JSON_BYTES = 1024 * 1024;

const LARGE_PACKED_BYTES = 64 * 1024;

/** The bytes to send. Made anew for every attempt, because a form can be read only once. */
export function writeBody({ body, bodyEncoding, multipartEntries }: ApiProxyRequest) {
  if (multipartEntries) return writeForm(multipartEntries);
  return bodyEncoding === "base64" && body !== undefined ? Buffer.from(body, "base64") : body;
}

function writeForm(entries: MultipartEntry[]): FormData {
  const form = new FormData();
  for (const { name, filename, contentType, ...content } of entries) {
    const bytes = "bytes" in content ? content.bytes : Buffer.from(content.base64, "base64");
    if (filename === undefined && contentType === undefined)
      form.append(name, Buffer.from(bytes).toString("utf8"));
    else form.append(name, new Blob([bytes], { type: contentType }), filename);
  }
  return form;
}

/** JSON parsed, text as text, anything else as marked base64, unless all shall stay bytes; nothing for an empty answer. */
export async function readBody(
  { headers, body }: Pick<HttpAnswer, "headers" | "body">,
  answerAs?: ApiProxyRequest["answerAs"],
): Promise<unknown> {
  const bytes = await unpack(Buffer.from(await body.arrayBuffer()), headers["content-encoding"]);
  if (bytes.length === 0) return null;
  if (answerAs === "bytes") return bytes;

  const type = String(headers["content-type"] ?? "").toLowerCase();
  if (/\bjson\b/.test(type) && !/ndjson|json-seq/.test(type)) {
    return bytes.length > LARGE_JSON_BYTES ? new UnreadJson(bytes) : parseJson(bytes.toString("utf8"));
  }
  if (isText(type, bytes)) return new TextDecoder(charsetOf(type)).decode(bytes);
  return { __isBinary: true, __buffer: bytes.toString("base64"), encoding: "base64" } satisfies BinaryBody;
}

function unpack(bytes: Buffer, encoding: unknown): Promise<Buffer> | Buffer {
  // an answer to HEAD names the packing of what GET would bring
  if (bytes.length === 0) return bytes;
  const options = {
    // a few bytes can unpack to more than any machine holds
    maxOutputLength: MAX_ANSWER_BYTES,
    // by default it comes in so small pieces that a large answer takes seconds
    chunkSize: bytes.length > LARGE_PACKED_BYTES ? 1024 * 1024 : undefined,
  };
  if (encoding === "gzip") return promisify(gunzip)(bytes, options);
  return encoding === "br" ? promisify(brotliDecompress)(bytes, options) : bytes;
}

const TEXT_TYPES =
  /^(text\/|application\/(xml|javascript|x-www-form-urlencoded|x-ndjson|json-seq|yaml)|[^;]+\+xml)/;

function isText(type: string, bytes: Buffer): boolean {
  return type ? TEXT_TYPES.test(type) : isUtf8(bytes) && !bytes.includes(0);
}

function charsetOf(type: string): string {
  const charset = /charset="?([\w-]+)/.exec(type)?.[1] ?? "utf-8";
  try {
    return new TextDecoder(charset).encoding;
  } catch {
    return "utf-8";
  }
}
