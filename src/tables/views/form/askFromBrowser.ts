/*
 * Makes one request with fetch and turns the reply into either the envelope's data or a thrown
 * FormRefusal. A body makes it a POST, no body a GET. An aborted or failed fetch isn't caught
 * here, so it reaches the caller as it is.
 */
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { Endpoint } from "#protocol/api/path.ts";
import { withQuery } from "#protocol/api/path.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { FormRefusal } from "./formSource.ts";
import type { AskOptions } from "./sharedFormSource.ts";

/** Asks the server from which the page came. */
export async function askFromBrowser<Answer>(
  endpoint: Endpoint<string, Answer, unknown>,
  { body, query = {}, headers, signal }: AskOptions = {},
): Promise<Answer> {
  // FormData must go out without a Content-Type from here, because the browser writes that header
  // itself, with the multipart boundary.
  const isFile = body instanceof FormData;
  const response = await fetch(`/api${withQuery(endpoint as string, query)}`, {
    method: body === undefined ? "GET" : "POST",
    headers: {
      "Accept-Language": getCurrentLanguage(),
      ...(body && !isFile && { "Content-Type": "application/json" }),
      ...headers,
    },
    ...(body && { body: isFile ? body : JSON.stringify(body) }),
    ...(signal && { signal }),
  });
  if (response.status === 404 || response.status === 410) throw new FormRefusal("", { isGone: true });
  const answer = (await response.json()) as ApiEnvelope<Answer & { field_id?: string }>;
  // Both must hold: a 200 without data is refused as well, while data that is null counts as an
  // answer.
  if (response.ok && answer.data !== undefined) return answer.data;
  const defaultValue = [answer.message, answer.detail].find(Boolean) ?? `submit failed: ${response.status}`;
  // the server speaks two languages
  const message = answer.code
    ? i18n.t(`common:apiErrors.${answer.code}`, { ...answer.values, defaultValue })
    : defaultValue;
  throw new FormRefusal(message, { fieldId: answer.data?.field_id });
}
