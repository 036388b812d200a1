/**
 * Asks the page for the address of its icon, has the browser load it through the page's frame, and
 * turns the answer into a data address. A single read must take in the whole picture, since a
 * longer one is refused. Anything unsuitable gives undefined, while a failing request rejects.
 */
const MAX_BYTES = 32 * 1024;
/**
 * The ~= finds icon as one word among several, as in "shortcut icon", and the i ignores case.
 */
const FIND = `document.querySelector("link[rel~=icon i]")?.href ?? new URL("/favicon.ico", location).href`;

type Ask = (method: string, params: object) => Promise<Record<string, unknown>>;

/** The sign of a site as a data address, fetched by its own page: our window asks no foreign server for anything. */
export async function loadIcon(ask: Ask, frameId: string): Promise<string | undefined> {
  const { result } = (await ask("Runtime.evaluate", { expression: FIND })) as { result: { value?: unknown } };
  const url = String(result.value ?? "");
  // Here the limit counts the characters of the address, not the bytes of the picture.
  if (url.startsWith("data:image/")) return url.length <= MAX_BYTES ? url : undefined;
  if (!/^https?:/.test(url)) return undefined;
  const options = { disableCache: false, includeCredentials: true };
  const { resource } = (await ask("Network.loadNetworkResource", { frameId, url, options })) as {
    resource: {
      success: boolean;
      httpStatusCode?: number;
      stream?: string;
      headers?: Record<string, string>;
    };
  };
  const { stream, headers = {}, httpStatusCode } = resource;
  if (!stream) return undefined;
  const { data, base64Encoded, eof } = (await ask("IO.read", { handle: stream, size: MAX_BYTES })) as {
    data: string;
    base64Encoded?: boolean;
    eof: boolean;
  };
  // Closed before the checks below, so that a refused picture leaves no stream open.
  await ask("IO.close", { handle: stream });
  const name = Object.keys(headers).find((header) => header.toLowerCase() === "content-type");
  const type = (name && headers[name]?.split(";")[0]) || "image/x-icon";
  const isPicture = httpStatusCode === 200 && type.startsWith("image/") && data.length > 0;
  // one that goes on is too large
  if (!isPicture || (!eof && data.length >= MAX_BYTES)) return undefined;
  return `data:${type};base64,${base64Encoded ? data : Buffer.from(data).toString("base64")}`;
}
