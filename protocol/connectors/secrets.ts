import type { McpTransport } from "./records.ts";
import { normalizeEndpointUrl } from "./transport.ts";

/** As much of a secret as it takes to know one's keys apart. */
export const maskSecret = (secret: string): string =>
  secret === "" ? "" : secret.length < 12 ? MASK : `${MASK}${secret.slice(-4)}`;

const MASK = "••••";

type Mask = (secret: string) => string;

/** A connector's transport as it may be shown, logged and stored in the clear: the keys in it are masks. */
export function maskTransport<Transport extends McpTransport>(
  transport: Transport,
  mask: Mask = maskSecret,
): Transport {
  const all = (values: Record<string, string>) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, mask(value)]));
  if (transport.kind === "http") {
    const { url, headers } = transport;
    return { ...transport, url: maskUrl(url, mask), ...(headers && { headers: all(headers) }) };
  }
  const { args, env } = transport;
  return { ...transport, ...(args && { args: maskArguments(args, mask) }), ...(env && { env: all(env) }) };
}

/** What a program or service says of its troubles may hold the keys that it was given. */
export function withoutSecrets(text: string, transport: McpTransport): string {
  const secrets = new Set<string>();
  maskTransport(transport, (secret) => {
    // a key may stand behind "Bearer", or among other settings
    for (const each of [secret, ...(secret.match(/[\w.~+/=-]{12,}/g) ?? [])])
      if (each.length >= 6) secrets.add(each);
    return "";
  });
  return [...secrets].reduce((left, secret) => left.replaceAll(secret, MASK), text);
}

/**
 * An edited configuration with the keys that its masks stand for. Nothing when it leads elsewhere: whoever gets a key
 * must be told it anew.
 */
export function unmaskTransport(edited: McpTransport, known: McpTransport): McpTransport | null {
  const shown = maskTransport(known);
  const isSame =
    edited.kind === "http"
      ? shown.kind === "http" && normalizeEndpointUrl(edited.url) === normalizeEndpointUrl(shown.url)
      : shown.kind === "stdio" && commandLine(edited) === commandLine(shown);
  const filled = isSame ? fill(edited, shown, known) : edited;
  return JSON.stringify(filled).includes(MASK) ? null : filled;
}

function fill(edited: McpTransport, shown: McpTransport, known: McpTransport): McpTransport {
  const each = (
    values: Record<string, string> = {},
    masks: Record<string, string> = {},
    real: Record<string, string> = {},
  ) =>
    Object.fromEntries(
      Object.entries(values).map(([name, value]) => [name, value === masks[name] ? real[name]! : value]),
    );
  if (edited.kind === "http" && shown.kind === "http" && known.kind === "http")
    return {
      ...edited,
      url: known.url,
      ...(edited.headers && { headers: each(edited.headers, shown.headers, known.headers) }),
    };
  if (edited.kind === "stdio" && shown.kind === "stdio" && known.kind === "stdio")
    return {
      ...edited,
      ...(known.args && { args: known.args }),
      ...(edited.env && { env: each(edited.env, shown.env, known.env) }),
    };
  return edited;
}

const commandLine = (transport: Extract<McpTransport, { kind: "stdio" }>) =>
  JSON.stringify([transport.command, transport.args ?? []]);

const NAMES = "key|token|secret|passw(?:or)?d|credential|signature";
const FLAG = new RegExp(`^--?(?:[\\w-]*(?:${NAMES})|header|config|static-oauth-client-metadata)$`, "i");
const SHORT_FLAGS = ["-s", "-u", "-H"];
const ASSIGNED = new RegExp(
  `^(--?[\\w-]*(?:${NAMES})[\\w-]*=|[\\w-]*(?:${NAMES})[\\w-]*[=:]|Authorization:)(.+)$`,
  "is",
);

function maskArguments(args: readonly string[], mask: Mask): string[] {
  return args.map((argument, index) => {
    const before = args[index - 1] ?? "";
    const isValue = FLAG.test(before) || (SHORT_FLAGS.includes(before) && !argument.startsWith("-"));
    if (isValue) {
      // the name of a header tells nothing
      const [, name = "", value = argument] = /^([\w-]+:\s*)(.*)$/s.exec(argument) ?? [];
      return name + mask(value);
    }
    const [, name, value = ""] = ASSIGNED.exec(argument) ?? [];
    return name ? name + mask(value) : maskUrl(argument, mask);
  });
}

/** Masks an address with a password in front of its host, or a key among its questions. */
const maskUrl = (address: string, mask: Mask): string =>
  /^[a-z][\w+.-]*:\/\//i.test(address)
    ? address
        .replace(
          /^([^:]+:\/\/[^/?#@]*:)([^/?#@]+)(?=@)/,
          (_, start: string, secret: string) => start + mask(secret),
        )
        .replace(
          new RegExp(`([?&][^=&#]*(?:${NAMES})[^=&#]*=)([^&#]+)`, "gi"),
          (_, name: string, secret: string) => name + mask(secret),
        )
    : address;
