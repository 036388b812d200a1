import { API_CONFIG } from "../apiConfig.ts";
import { buildEnvironment } from "../buildEnvironment.ts";
import { getCurrentLanguage } from "../i18n.ts";

export type HeaderRecord = Record<string, string>;
export type HeadersInput = Record<string, unknown> | Headers | Map<string, unknown>;

/** Sent wherever the backend wants to know what kind of client asks. */
export const CLIENT_TYPE = "desktop";

/** Headers of a request of the pages: a caller may choose everything but who they say they are. */
export function requestHeaders(own: HeadersInput | undefined): HeaderRecord {
  return mergeHeaders(
    { Accept: "application/json", "Accept-Language": getCurrentLanguage() },
    normalizeHeaders(API_CONFIG.headers),
    normalizeHeaders(own),
    {
      "X-Client-Type": CLIENT_TYPE,
      "X-Client-Version": buildEnvironment.BUILD_APP_VERSION,
      "X-Client-Source-Sha": buildEnvironment.BUILD_GIT_COMMIT,
    },
  );
}

/** Later values win, however the name is written: two spellings of one header would both be sent. */
export function mergeHeaders(...records: HeaderRecord[]): HeaderRecord {
  const merged: HeaderRecord = {};
  const spelling = new Map<string, string>();
  for (const [name, value] of records.flatMap((record) => Object.entries(record))) {
    const known = spelling.get(name.toLowerCase()) ?? name;
    spelling.set(name.toLowerCase(), known);
    merged[known] = value;
  }
  return merged;
}

export function normalizeHeaders(headers: HeadersInput | null | undefined): HeaderRecord {
  if (!headers) return {};
  const entries = walk(headers) ?? Object.entries(asPlainObject(headers));
  return Object.fromEntries(
    entries
      .filter(([, value]) => value != null)
      .map(([name, value]) => [name, Array.isArray(value) ? value.join(", ") : String(value)]),
  );
}

/** The entries of a header list or a map; nothing for a plain record and for a list that can't be read. */
function walk(headers: HeadersInput): [string, unknown][] | undefined {
  if (typeof headers.forEach !== "function") return undefined;
  try {
    const entries: [string, unknown][] = [];
    headers.forEach((value: unknown, name: string) => entries.push([name, value]));
    return entries;
  } catch {
    return undefined;
  }
}

function asPlainObject(headers: HeadersInput): object {
  const { toJSON } = headers as { toJSON?: () => object };
  return typeof toJSON === "function" ? toJSON.call(headers) : headers;
}
