import type { AdapterRequest } from "./apiAdapter.ts";
import { authenticatedRequest } from "./authenticatedRequest.ts";

/** What a failed request carries beside its message. */
export interface JsonRequestError extends Error {
  /** Missing when the request never reached the server. */
  status?: number;
  endpoint: string;
}

/** Sends and receives JSON as the signed-in user. Whatever the server refuses fails with its own words. */
export async function requestJsonWithAuth(request: AdapterRequest): ReturnType<typeof authenticatedRequest> {
  const headers = { "Content-Type": "application/json", ...request.headers };
  const answer = await authenticatedRequest({ ...request, headers }).catch((error: object) => {
    throw Object.assign(error, { endpoint: request.url });
  });
  const { status, data } = answer;
  if (status < 400) return answer;
  throw Object.assign(new Error(reasonIn(data) || `HTTP ${status}`), { status, endpoint: request.url });
}

function reasonIn(body: unknown): string {
  const { message, error } = (body ?? {}) as { message?: unknown; error?: unknown };
  return String(message || error || "");
}
