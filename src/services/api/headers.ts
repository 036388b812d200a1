import { API_CONFIG, CLIENT_TYPE } from "../apiConfig.ts";
import { buildEnvironment } from "../buildEnvironment.ts";
import { getCurrentLanguage } from "../i18n.ts";

export type HeaderRecord = Record<string, string>;
export type HeadersInput = Record<string, unknown> | Headers | Map<string, unknown>;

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
  for (const [name, value] of records.flatMap((record) => Object.entries(record))) {
    removeHeader(merged, name);
    merged[name] = value;
  }
  return merged;
}

export function removeHeader(headers: HeaderRecord, name: string): void {
  for (const spelling of Object.keys(headers))
    if (spelling.toLowerCase() === name.toLowerCase()) delete headers[spelling];
}

export function normalizeHeaders(headers: HeadersInput | null | undefined): HeaderRecord {
  const entries: Iterable<[string, unknown]> =
    headers instanceof Headers || headers instanceof Map ? headers : Object.entries(headers ?? {});
  return Object.fromEntries(
    [...entries]
      .filter(([, value]) => value != null)
      .map(([name, value]) => [name, Array.isArray(value) ? value.join(", ") : String(value)]),
  );
}
