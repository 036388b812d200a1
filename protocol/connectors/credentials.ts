import type { McpTransport } from "./records.ts";

/** What stands in a configuration where its person's key belongs. */
const PLACEHOLDER = /YOUR_[A-Z0-9_]+/g;

/** Adds the token by which an HTTP request, or a program that makes them, says who asks. */
export function injectBearerToken(transport: McpTransport, token: string): McpTransport {
  const plain = token.trim();
  if (!plain) return transport;
  const value = /^(Bearer|token)\s/i.test(plain) ? plain : `Bearer ${plain}`;
  if (transport.kind === "http")
    return {
      ...transport,
      headers: { ...withoutHeader(transport.headers, "authorization"), Authorization: value },
    };
  const args = [...(transport.args ?? [])];
  const places = headerValues(args).filter(
    (at) => /^Authorization:/i.test(args[at]!) || hasPlaceholder(args[at]!),
  );
  for (const at of places) args[at] = `Authorization:${value}`;
  return { ...transport, args: places.length > 0 ? args : [...args, "--header", `Authorization:${value}`] };
}

/** Puts a key in the place of each placeholder, and nowhere else. */
function injectApiKeyIntoArgs(transport: McpTransport, apiKey: string): McpTransport {
  const key = apiKey.trim();
  if (transport.kind !== "stdio" || !key) return transport;
  return {
    ...transport,
    args: (transport.args ?? []).map((argument) => argument.replace(PLACEHOLDER, () => key)),
  };
}

/** The key goes where the service's entry wants it, else into the usual header. */
export function applyCredentialToTransport(transport: McpTransport, apiKey: string): McpTransport {
  if (transport.kind === "stdio") return injectApiKeyIntoArgs(transport, apiKey);
  const key = apiKey.trim();
  const headers = Object.entries(transport.headers ?? {});
  if (!key || !headers.some(([, value]) => hasPlaceholder(value))) return injectBearerToken(transport, key);
  return {
    ...transport,
    headers: Object.fromEntries(
      headers.map(([name, value]) => [name, value.replace(PLACEHOLDER, () => key)]),
    ),
  };
}

export function applyAppCredentials(
  transport: McpTransport,
  clientId: string,
  clientSecret: string,
): McpTransport {
  if (transport.kind !== "stdio") return transport;
  return {
    ...transport,
    env: {
      ...transport.env,
      DINGTALK_Client_ID: clientId.trim(),
      DINGTALK_Client_Secret: clientSecret.trim(),
    },
  };
}

const hasPlaceholder = (text: string) => text.search(PLACEHOLDER) >= 0;

const headerValues = (args: readonly string[]) =>
  args.flatMap((argument, at) => (argument === "--header" && at + 1 < args.length ? [at + 1] : []));

const withoutHeader = (headers: Record<string, string> = {}, unwanted: string) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== unwanted));
