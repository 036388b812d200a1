import type { OAuthClientProvider, OAuthDiscoveryState } from "@modelcontextprotocol/client";
import { type AuthorizationListener, listenForAuthorization } from "../auth/listener.ts";
import { connectorFailure } from "./failure.ts";
import type { Authorization } from "./keys.ts";

export interface AuthorizationOptions {
  known: Authorization;
  keep(authorization: Authorization): Promise<void>;
  scope: string | undefined;
  /** The person is there to sign in, with their own browser; else nothing opens. */
  signIn?: { open(address: string): Promise<unknown>; within: number; signal: AbortSignal } | undefined;
}

export interface ConnectorAuthorization {
  provider: OAuthClientProvider;
  /** What the service has sent back, once the person was sent there. */
  answer(): Promise<URLSearchParams> | undefined;
  close(): void;
}

/** Signing in to the service of a connector, and what is known of it from the last time. */
export async function createAuthorization(options: AuthorizationOptions): Promise<ConnectorAuthorization> {
  const { signIn, scope, keep } = options;
  let known = options.known;
  const listener: AuthorizationListener | undefined =
    signIn && (await listenForAuthorization({ ...signIn, port: known.port }));
  const port = Number(URL.parse(listener?.address ?? "")?.port) || known.port;
  // a service sends its answers only where it was told to when it got to know this Norvane
  if (listener && port !== known.port) known = {};
  const address = listener?.address ?? `http://127.0.0.1:${port ?? 1}/callback`;
  let verifier = "";
  let discovered: OAuthDiscoveryState | undefined;
  let isAway = false;
  let isOver = false;
  const change = (next: Partial<Authorization>) => {
    known = { ...known, ...next, port };
    return keep(known);
  };

  const provider: OAuthClientProvider = {
    get redirectUrl() {
      return address;
    },
    get clientMetadata() {
      return {
        client_name: "Norvane",
        redirect_uris: [address],
        grant_types: ["authorization_code", "refresh_token"],
        response_types: ["code"],
        token_endpoint_auth_method: "none",
        application_type: "native",
        ...(scope && { scope }),
      };
    },
    sdkLogger: {},
    state: () => listener?.state ?? "",
    clientInformation: () => known.client as never,
    saveClientInformation: (client) => change({ client }),
    tokens: () => known.tokens as never,
    saveTokens: (tokens) => change({ tokens }),
    saveCodeVerifier: (value) => void (verifier = value),
    codeVerifier: () => verifier,
    saveDiscoveryState: (state) => void (discovered = state),
    discoveryState: () => discovered,
    async invalidateCredentials(what) {
      if (what === "all") await change({ tokens: undefined, client: undefined });
      else if (what === "tokens") await change({ tokens: undefined });
      else if (what === "client") await change({ client: undefined });
      else if (what === "discovery") discovered = undefined;
    },
    async redirectToAuthorization(url) {
      // later, when an agent works, nothing opens either
      if (!signIn || isOver) throw connectorFailure("AUTHORIZATION_REQUIRED");
      isAway = true;
      await signIn.open(url.href);
    },
  };
  return {
    provider,
    answer: () => (isAway ? listener?.answer : undefined),
    close() {
      isOver = true;
      listener?.close();
    },
  };
}
