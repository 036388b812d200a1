import { lookup } from "node:dns/promises";
import { Agent, fetch } from "undici";
import { bareHost, isPrivateAddress, isPrivateHost } from "#machine/privateAddresses.ts";
import { lookupPublic, requirePublicLiteral } from "#machine/publicLookup.ts";
import { connectorFailure } from "./failure.ts";

/** How large one message of a server may be: a whole answer, or an event of a stream. */
export const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;

/**
 * How one connector sends its requests. The service may name further addresses, where one signs in: none of these leads
 * into the network around this computer, unless the connector lies there itself.
 */
export async function createConnectorFetch(address: string) {
  const isPrivate = await liesNearby(address);
  const agent = new Agent({
    connect: isPrivate ? {} : { lookup: lookupPublic },
    // a stream may be silent for long
    bodyTimeout: 0,
  });
  const request = async (url: string | URL, init?: RequestInit): Promise<Response> => {
    if (!isPrivate) requirePublic(String(url));
    const response = await fetch(url, { ...(init as object), dispatcher: agent });
    return withLimit(response as unknown as Response);
  };
  return {
    fetch: request,
    /** Whether the person's browser may be led there. */
    requirePublic: (url: string) => (isPrivate ? undefined : requirePublic(url)),
    close: () => agent.destroy(),
  };
}

function requirePublic(url: string) {
  try {
    if (isPrivateHost(url)) throw new Error();
    requirePublicLiteral(url);
  } catch {
    throw connectorFailure("PRIVATE_ADDRESS", URL.parse(url)?.host ?? url);
  }
}

async function liesNearby(address: string): Promise<boolean> {
  if (isPrivateHost(address)) return true;
  const found = await lookup(bareHost(address), { all: true }).catch(() => []);
  return found.some((each) => isPrivateAddress(each.address));
}

function withLimit(response: Response): Response {
  if (!response.body) return response;
  const isStream = response.headers.get("content-type")?.startsWith("text/event-stream");
  let bytes = 0;
  const limited = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        // events are parted by empty lines
        const text = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
        const end = isStream ? Math.max(text.lastIndexOf("\n\n"), text.lastIndexOf("\n\r\n")) : -1;
        bytes = end < 0 ? bytes + chunk.length : chunk.length - end;
        if (bytes > MAX_MESSAGE_BYTES) controller.error(new Error("The server sent too much at once."));
        else controller.enqueue(chunk);
      },
    }),
  );
  const { status, statusText, headers, url } = response;
  const copy = new Response(limited, { status, statusText, headers: [...headers] });
  Object.defineProperty(copy, "url", { value: url });
  return copy;
}
