import { LANGUAGES } from "./languages.ts";
import { askService } from "../core/serviceRequest.ts";
import { serviceOf } from "./services.ts";

/** How a service is reached. */
export interface Connection {
  provider_name: string;
  base_url: string;
  /** The service's key; none for servers that ask for none. */
  key?: string | undefined;
  allowPrivate: boolean;
}

/** Sends a small request and reads its JSON answer; fails with a `ServiceError`. */
export function ask<Answer>(
  connection: Connection,
  path: string,
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal },
  body?: object,
): Promise<Answer> {
  const { base_url, key, allowPrivate } = connection;
  const { authorize } = LANGUAGES[serviceOf(connection).protocol];
  return askService<Answer>(
    {
      url: base_url + path,
      method: body ? "POST" : "GET",
      headers: { ...(key && authorize(key)), ...(body && { "content-type": "application/json" }) },
      ...(body && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
      allowPrivate,
    },
    timeoutMs,
  );
}
