/*
 * Fetches a file from the backend with the stored access token and returns its bytes with the name
 * found in the answer's headers. A 401 leads to one renewal of the token and one more try.
 * Whatever answer stands after that is either read as a blob or turned into an ApiError.
 */
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { ApiError } from "./api/error.ts";
import { apiTexts } from "./api/texts.ts";
import { apiService } from "./api.ts";
import { getApiAccessToken } from "./apiAdapter.ts";
import { API_BASE_URL, joinApiUrl } from "./apiConfig.ts";
import { bridgedFetch } from "./bridgedFetch.ts";
import { getCurrentLanguage } from "./i18n.ts";

export interface ApiFile {
  blob: Blob;
  /** The file's name as the backend calls it. */
  filename: string | undefined;
}

/** An endpoint that answers bytes, for whoever is signed in. With a body it is sent that. */
export async function fetchApiFile(path: string, body?: object): Promise<ApiFile> {
  // Takes the token as an argument so that the second try can send the renewed one.
  const ask = (token: string) =>
    bridgedFetch(joinApiUrl(API_BASE_URL, path), {
      headers: {
        Authorization: `Bearer ${token}`,
        "Accept-Language": getCurrentLanguage(),
        ...(body && { "Content-Type": "application/json" }),
      },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
  // Without a token nothing is sent; the caller gets the same 401 status as from a refusal.
  const token = await getApiAccessToken();
  if (!token) throw new ApiError(apiTexts.requestFailed(), 401);
  let response = await ask(token);
  // False for any status but 401, and empty when renewal gives no token; either way the first
  // response stands and is judged below.
  const renewed = response.status === 401 && (await apiService.tryRefreshTokens());
  if (renewed) response = await ask(renewed);
  if (!response.ok) {
    // An error's body may not be JSON. It then counts as undefined, and the message falls back to
    // one such as "HTTP 502".
    const answer = (await response.json().catch(() => undefined)) as Partial<ApiEnvelope> | undefined;
    throw new ApiError(answer?.message || `HTTP ${response.status}`, response.status, answer);
  }
  return { blob: await response.blob(), filename: fileNameIn(response.headers.get("Content-Disposition")) };
}

function fileNameIn(disposition: string | null): string | undefined {
  // The encoded form comes first, as it can carry any character: filename*=UTF-8''a%20b.csv gives
  // "a b.csv". A malformed escape makes decodeURIComponent throw, and the plain form is tried.
  const encoded = /filename\*=UTF-8''([^;]+)/i.exec(disposition ?? "")?.[1];
  try {
    if (encoded) return decodeURIComponent(encoded);
  } catch {
    // the plain name may be readable
  }
  return /filename="?([^";]+)"?/i.exec(disposition ?? "")?.[1];
}
