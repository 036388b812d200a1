import { buildEnvironment } from "./buildEnvironment.ts";
import {
  buildInviteUrl,
  getRuntimeConfig,
  isLoopbackHost,
  withoutTrailingSlashes,
} from "./runtimeEndpointConfig.ts";

export { joinApiUrl } from "./runtimeEndpointConfig.ts";

/** The addresses and links that the rest of the pages use. Fixed when the page starts. */

const config = getRuntimeConfig(buildEnvironment);

export const API_BASE_URL = config.apiBaseUrl;

/** The service that controls devices may live apart from the rest. */
export const DAEMON_CONTROL_API_BASE_URL =
  withoutTrailingSlashes(buildEnvironment.BUILD_DAEMON_CONTROL_API_BASE_URL) || API_BASE_URL;

export const API_CONFIG = {
  baseURL: API_BASE_URL,
  /** How long the server may be silent, in milliseconds. */
  timeout: 30_000,
  headers: { "Content-Type": "application/json" },
} as const;

/** What kind of client asks, wherever the backend wants to know. */
export const CLIENT_TYPE = "desktop";

const collabBase = withoutTrailingSlashes(buildEnvironment.BUILD_COLLAB_WS_BASE);

export const COLLAB_WS_URLS = {
  docs: `${collabBase}/collaboration`,
  table: `${collabBase}/table-collaboration`,
  slide: `${collabBase}/slide-collaboration`,
} as const;

export const PUBLIC_WEB_BASE_URL = config.publicWebBaseUrl ?? pageOrigin();

/** Accounts live on this computer, and people elsewhere can't join. */
export const IS_BACKEND_HERE = isLoopbackHost(parseUrl(PUBLIC_WEB_BASE_URL ?? "")?.hostname ?? "");

export function createInviteLink(token: string): string {
  const link = buildInviteUrl(PUBLIC_WEB_BASE_URL, token);
  if (!link) throw new Error("Public web base URL is required to create invite links");
  return link;
}

const SHARE_PATHS = { doc: "/shared/docs/", table: "/shared/tables/" } as const;

/** What a shared document's or table's id is appended to. */
export function getShareBaseUrl(kind: keyof typeof SHARE_PATHS): string | undefined {
  return PUBLIC_WEB_BASE_URL && PUBLIC_WEB_BASE_URL + SHARE_PATHS[kind];
}

export function buildDocHtmlShareUrl(
  documentId: string,
  htmlId: string,
  shareId?: string,
  fileId?: string,
): string | undefined {
  const base = getShareBaseUrl("doc");
  if (!base) return undefined;
  const query = new URLSearchParams({
    ...(shareId && { share_id: shareId }),
    ...(fileId && { file_id: fileId }),
  }).toString();
  const path = `${encodeURIComponent(documentId)}/html/${encodeURIComponent(htmlId)}`;
  return `${base}${path}${query && `?${query}`}`;
}

function parseUrl(url: string): URL | undefined {
  return URL.canParse(url.trim()) ? new URL(url.trim()) : undefined;
}

function pageOrigin(): string | undefined {
  const origin = globalThis.location?.origin;
  return origin?.startsWith("http") ? origin : undefined;
}
