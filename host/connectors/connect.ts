/*
 * Opens a client to a connector's server, either a program started here or a service over HTTP,
 * and turns HTTP failures into ones a person can read. One deadline spans the whole attempt, with
 * sign-in and second tries. Both ways go through the same handshake, which makes a new client for
 * each try. A server whose kind isn't known is asked in the newer way first and, after certain
 * failures, in an older one. What worked comes back with the client, in the same form in which the
 * options take it.
 */
import type { Client, ClientOptions, Transport } from "@modelcontextprotocol/client";
import type { McpHttpTransport, McpTransport } from "#protocol/connectors/records.ts";
import { MCP_ERROR_PREFIX } from "#protocol/host/localMcp.ts";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";
import {
  type AuthorizationOptions,
  type ConnectorAuthorization,
  createAuthorization,
} from "./authorization.ts";
import { connectorFailure } from "./failure.ts";
import { type ProgramOptions, type ProgramTransport, startProgram } from "./program.ts";
import { createConnectorFetch } from "./publicFetch.ts";
import type { ConnectorRecord } from "./records.ts";

type Speaks = NonNullable<ConnectorRecord["speaks"]>;

export interface ConnectOptions {
  transport: McpTransport;
  speaks: Speaks | undefined;
  program: Omit<ProgramOptions, "transport">;
  authorization: AuthorizationOptions;
  signal: AbortSignal;
  /**
   * Milliseconds for everything until the client stands, waiting for the person included.
   */
  within: number;
}

const SIGN_IN_TOO_LONG = "AUTHORIZATION_TIMEOUT";

export interface OpenConnector {
  client: Client;
  speaks: Speaks;
  /** What the program has said of its troubles. */
  said(): string;
  close(): Promise<void>;
}

/** Silence after a question of the newer kind means a server of the older one; a package may have to be fetched first. */
const FIRST_ANSWER_MS = 10_000;
const FIRST_ANSWER_OF_PACKAGE_MS = 60_000;

/** Whatever a server writes into its schemas, a pattern there could hold up the host for ever. */
const TAKES_ALL: NonNullable<ClientOptions["jsonSchemaValidator"]> = {
  getValidator: () => (input) => ({ valid: true, data: input as never, errorMessage: undefined }),
};

/** Reaches the server of a connector, whichever age of the protocol it speaks. */
export async function connect(options: ConnectOptions): Promise<OpenConnector> {
  // Kept apart from the caller's signal, so that the catch can tell a deadline from a stop: if
  // both have fired, the error passes as it is.
  const end = AbortSignal.timeout(options.within);
  try {
    return await reachServer({ ...options, signal: AbortSignal.any([options.signal, end]) });
  } catch (error) {
    // the service has answered where only its person was too slow
    const isSilent = end.aborted && !options.signal.aborted && errorCode(error) !== SIGN_IN_TOO_LONG;
    throw isSilent ? connectorFailure("TIMEOUT") : error;
  }
}

async function reachServer(options: ConnectOptions): Promise<OpenConnector> {
  const { transport, speaks, signal, within } = options;
  // Loaded at the first connection; the import at the top brings types alone.
  const sdk = await import("@modelcontextprotocol/client");
  const meet = async (wire: Transport, isLegacy: boolean, firstAnswerMs: number): Promise<Client> => {
    // it can ask neither the model nor the person for anything
    const client = new sdk.Client(
      { name: "Norvane", version: "1.0.0" },
      {
        capabilities: {},
        jsonSchemaValidator: TAKES_ALL,
        logger: {},
        inputRequired: { autoFulfill: false },
        versionNegotiation: isLegacy
          ? { mode: "legacy" }
          : { mode: "auto", probe: { timeoutMs: firstAnswerMs } },
      },
    );
    // the first question doesn't listen to the signal
    const stop = () => void wire.close();
    signal.addEventListener("abort", stop, { once: true });
    try {
      await client.connect(wire, { signal, timeout: within, maxTotalTimeout: within });
      // The signal also carries the deadline, which still fires after a success: with this
      // listener left on, it would close a connection in use.
      signal.removeEventListener("abort", stop);
      return client;
    } catch (error) {
      // A failure to close must not hide why the connection failed.
      await client.close().catch(() => undefined);
      throw error;
    }
  };

  if (transport.kind === "stdio") {
    // Matches the bare name or the end of a path: "npx" and "C:\tools\npx.cmd" get 60 seconds,
    // "node" and "my-npx" get 10.
    const isFetched = /(^|[\\/])(npx|uvx|pipx|bunx|pnpx)(\.cmd)?$/.test(transport.command);
    const firstAnswerMs = isFetched ? FIRST_ANSWER_OF_PACKAGE_MS : FIRST_ANSWER_MS;
    const start = async (isLegacy: boolean) => {
      const program: ProgramTransport = await startProgram({ ...options.program, transport });
      try {
        const client = await meet(program, isLegacy, firstAnswerMs);
        return { client, said: program.said };
      } catch (error) {
        // Ended before the error leaves, so that a second start doesn't run beside the first
        // program.
        await program.close();
        // What the program said explains more than a broken wire does, except where the caller or
        // the deadline stopped it.
        throw signal.aborted || !program.said() ? error : new HostFailure("CRASHED", program.said());
      }
    };
    const { client, said } = await start(speaks?.isLegacy === true).catch((error) => {
      const isKnown = speaks !== undefined || messageOf(error).startsWith(MCP_ERROR_PREFIX);
      if (isKnown || signal.aborted) throw error;
      // many of the older kind end or fall silent at a question that they don't know
      return start(true);
    });
    return { client, said, speaks: spokenBy(client, false), close: () => client.close() };
  }
  return connectOverHttp(transport);

  // Hoisted, so it can stand below the return; it uses the handshake and the options from around
  // it.
  async function connectOverHttp({ url, headers = {} }: McpHttpTransport): Promise<OpenConnector> {
    const web = await createConnectorFetch(url);
    // a header without its value waits for the person's key
    const sent = Object.fromEntries(Object.entries(headers).filter(([, value]) => value !== ""));
    // Header names ignore case. A key given by hand rules out signing in, while one left empty was
    // dropped above and doesn't.
    const hasKey = Object.keys(sent).some((name) => name.toLowerCase() === "authorization");
    const { signIn, known } = options.authorization;
    // Without a person there, saved tokens are still used; with neither, the service is asked
    // without authorization.
    const authorization: ConnectorAuthorization | undefined =
      !hasKey && (signIn || known.tokens)
        ? await createAuthorization({
            ...options.authorization,
            signIn: signIn && {
              ...signIn,
              async open(address) {
                // The address comes from the service, so it is checked before the browser gets it.
                web.requirePublic(address);
                await signIn.open(address);
              },
            },
          })
        : undefined;
    // Each try needs a new wire, since one that was started can't be started again; all share the
    // same fetch and authorization.
    const wireFor = (isSse: boolean) => {
      const more = {
        fetch: web.fetch,
        requestInit: { headers: sent },
        ...(authorization && { authProvider: authorization.provider }),
        // only its person says yes to more
        onInsufficientScope: "throw" as const,
      };
      return isSse
        ? new sdk.SSEClientTransport(new URL(url), more)
        : new sdk.StreamableHTTPClientTransport(new URL(url), more);
    };

    try {
      const found = await tryBoth();
      return {
        ...found,
        said: () => "",
        async close() {
          // The client goes first, because its wire sends through this fetch.
          await found.client.close();
          await web.close();
        },
      };
    } catch (error) {
      await web.close();
      throw asConnectorFailure(error);
    } finally {
      // Also after a success: the provider stays in use for its tokens, but from here on it
      // refuses to open a browser.
      authorization?.close();
    }

    async function tryBoth() {
      try {
        return await reach(speaks?.isSse === true, speaks?.isLegacy === true);
      } catch (error) {
        // A 405 leads to a try over SSE, a 401 or 500 doesn't. If that try fails too, the first
        // error is the one reported.
        const status = statusOf(error);
        // what doesn't know the newer way of asking may know the oldest
        if (speaks?.isSse || status === undefined || ![400, 404, 405, 406, 415].includes(status)) throw error;
        return await reach(true, true).catch(() => Promise.reject(error));
      }
    }

    async function reach(
      isSse: boolean,
      isLegacy: boolean,
      isSecond = false,
    ): Promise<{ client: Client; speaks: Speaks }> {
      const wire = wireFor(isSse);
      try {
        const client = await meet(wire, isLegacy || isSse, FIRST_ANSWER_MS);
        return { client, speaks: spokenBy(client, isSse) };
      } catch (error) {
        // There is an answer only if the browser was opened during this try; otherwise the error
        // stands.
        const answer = authorization?.answer();
        if (isSecond || !answer) throw error;
        const told = await answer;
        if (!told.has("code")) throw refusalIn(told);
        // Trades the code for tokens, which the provider keeps, so the new wire of the next try
        // finds them.
        await wire.finishAuth(told);
        // Marked as the second, so that a service which refuses again can't send the person round
        // in circles.
        return reach(isSse, isLegacy, true);
      }
    }
  }
}

/** A service's refusal, in its own words if it has any. */
function refusalIn(told: URLSearchParams): HostFailure {
  // With "error=access_denied" alone, the words are "access_denied".
  const words = told.get("error_description") ?? told.get("error");
  return words ? new HostFailure("REFUSED", words) : connectorFailure("AUTHORIZATION_REQUIRED");
}

/**
 * Read after the handshake, since a client in "auto" mode may have settled on the older era.
 */
const spokenBy = (client: Client, isSse: boolean): Speaks => ({
  isLegacy: client.getProtocolEra() === "legacy",
  isSse,
});

/**
 * The outermost status wins where several errors in the chain have one.
 */
function statusOf(error: unknown): number | undefined {
  for (let each = error; each instanceof Error; each = each.cause)
    if ("status" in each && typeof each.status === "number") return each.status;
  return undefined;
}

/** How the system says that nobody answers at an address. */
const UNREACHABLE = [
  "ENOTFOUND",
  "EAI_AGAIN",
  "ECONNREFUSED",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
];

/** A connector's failure in words that a person can use. */
export function asConnectorFailure(error: unknown): Error {
  // From the outside in, so the first error that is recognised decides.
  for (let each = error; each instanceof Error; each = each.cause) {
    if (each instanceof HostFailure)
      return each.code === SIGN_IN_TOO_LONG ? connectorFailure(SIGN_IN_TOO_LONG) : each;
    if (each.name === "UnauthorizedError" || each.name === "InsufficientScopeError")
      return connectorFailure("AUTHORIZATION_REQUIRED");
    if (!("code" in each)) continue;
    if (each.code === "REQUEST_TIMEOUT") return connectorFailure("TIMEOUT");
    const { hostname, address, port } = each as { hostname?: string; address?: string; port?: number };
    if (UNREACHABLE.includes(String(each.code)))
      return connectorFailure("UNREACHABLE", hostname ?? [address, port].filter(Boolean).join(":"));
  }
  // Comes after the loop, so that a more telling cause goes before the bare status.
  if (statusOf(error) === 401) return connectorFailure("AUTHORIZATION_REQUIRED");
  // Fetch wraps the real reason in a general "fetch failed", so the innermost message is taken, or
  // the outer one if that is empty.
  const deepest = (each: Error): Error => (each.cause instanceof Error ? deepest(each.cause) : each);
  return new Error(error instanceof Error ? deepest(error).message || error.message : messageOf(error));
}
