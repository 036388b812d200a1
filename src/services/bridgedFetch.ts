/*
 * Carries a fetch-like call over the host's bridge and builds a standard Response from the plain
 * record that comes back. On the way out a body becomes text, base64 or multipart entries; on the
 * way in the type of the data decides how it turns into a body again. Without a bridge the call
 * rejects and doesn't fall back on the page's own network access.
 */
import type { ApiProxyRequest, ApiProxyResponse, BinaryBody } from "#protocol/host/http.ts";
import { norvane } from "#src/bridge/host.ts";
import { blobToBase64, fromBase64, toBase64 } from "./base64.ts";
import { toMultipartEntries } from "./api/multipart.ts";
import { apiTexts } from "./api/texts.ts";

/** Answers with these statuses have no body, and a `Response` refuses one. */
const BODYLESS = [204, 205, 304];

/** The standard fetch function, carried by the host: no other origin has to let the page in. */
export async function bridgedFetch(
  input: RequestInfo | URL,
  { method = "GET", headers, body }: RequestInit = {},
): Promise<Response> {
  const bridge = norvane();
  if (!bridge?.apiRequest) throw new Error(apiTexts.hostUnavailable());
  // Method, headers and body are taken from the second argument, also when the first is a Request.
  const answer = await bridge.apiRequest({
    url: input instanceof Request ? input.url : String(input),
    method,
    headers: Object.fromEntries(headers instanceof Headers ? headers : entriesOf(headers)),
    answerAs: "bytes",
    ...(await toRequestBody(body)),
  });
  return toResponse(answer);
}

function entriesOf(headers: Record<string, string> | [string, string][] = {}): [string, string][] {
  return Array.isArray(headers) ? headers : Object.entries(headers);
}

type RequestBody = Pick<ApiProxyRequest, "body" | "bodyEncoding" | "multipartEntries">;

async function toRequestBody(body: BodyInit | null | undefined): Promise<RequestBody> {
  if (body == null) return {};
  if (body instanceof FormData) return { multipartEntries: await toMultipartEntries(body) };
  if (body instanceof Blob) return { body: await blobToBase64(body), bodyEncoding: "base64" };
  if (body instanceof ArrayBuffer) return { body: toBase64(new Uint8Array(body)), bodyEncoding: "base64" };
  if (ArrayBuffer.isView(body)) {
    // A view may cover only part of its buffer; without offset and length the bytes around it
    // would be sent too.
    const viewed = new Uint8Array(body.buffer, body.byteOffset, body.byteLength);
    return { body: toBase64(viewed), bodyEncoding: "base64" };
  }
  // Strings stay as they are, and URLSearchParams turn into their query text, such as "a=1&b=2".
  return { body: String(body) };
}

function toResponse({ status = 200, statusText = "OK", headers, data }: ApiProxyResponse): Response {
  const body = BODYLESS.includes(status) ? null : toResponseBody(data);
  return new Response(body, { status, statusText, headers: toHeaderList(headers) });
}

function toResponseBody(data: unknown): BodyInit {
  if (data == null) return "";
  if (typeof data === "string" || data instanceof Uint8Array) return data as string | Uint8Array<ArrayBuffer>;
  // Other data is turned back into JSON text, so { ok: 1 } can be read with `text` or `json` as
  // usual.
  return isBinaryBody(data) ? fromBase64(data.__buffer) : JSON.stringify(data);
}

function isBinaryBody(data: unknown): data is BinaryBody {
  return (data as Partial<BinaryBody>).__isBinary === true;
}

/**
 * Appends instead of setting, so that several values of one name survive: ["1", "2"] reads back as
 * "1, 2".
 */
function toHeaderList(record: ApiProxyResponse["headers"] = {}): Headers {
  const headers = new Headers();
  for (const [name, values] of Object.entries(record))
    for (const value of [values].flat()) if (value != null) headers.append(name, String(value));
  return headers;
}
