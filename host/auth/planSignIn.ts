import { createHash, randomBytes } from "node:crypto";
import { z } from "zod";
import { HostFailure } from "../core/failure.ts";
import { listenForAuthorization } from "./listener.ts";

/** Where people sign in, and what is asked there. */
export interface PlanService {
  clientId: string;
  issuer: string;
  /** The address of the service's models: "https://api.openai.com/v1". */
  apiUrl: string;
}

/** Reads the settings of the service, all three or none: a part of them leads nowhere. */
export function readPlanService(settings: {
  NORVANE_CODEX_CLIENT_ID?: string;
  NORVANE_CODEX_ISSUER?: string;
  NORVANE_CODEX_API_URL?: string;
}): PlanService | undefined {
  const { NORVANE_CODEX_CLIENT_ID: clientId, NORVANE_CODEX_ISSUER, NORVANE_CODEX_API_URL } = settings;
  const [issuer, apiUrl] = [NORVANE_CODEX_ISSUER, NORVANE_CODEX_API_URL].map((url) =>
    url?.replace(/\/+$/, ""),
  );
  return clientId && issuer && apiUrl ? { clientId, issuer, apiUrl } : undefined;
}

export interface PlanTokens {
  access: string;
  refresh: string;
  /** When the token ends, in milliseconds. */
  expiresAt: number;
}

/** A person's account at a service where they sign in: each gets an id of their own there, and keeps it. */
export interface PlanAccount {
  clientId: string;
  tokens: PlanTokens;
}

const PLAN_SCOPE = "chatgpt.tokens.use.direct";
const SCOPE = `openid profile email offline_access resource.invoke ${PLAN_SCOPE}`;
const WITHIN_MS = 10 * 60_000;
const PATIENCE_MS = 20_000;

interface SignInOptions {
  service: PlanService;
  /** The name by which the service knows this installation. */
  hostId: string;
  /** The id that the service gave at the last sign-in. */
  knownClientId: string | undefined;
  /** Whether the person shall be asked anew what they allow. */
  asksAgain: boolean;
  signal: AbortSignal;
  openAddress(address: string): Promise<unknown>;
}

/** Opens the person's browser; `account` answers once they have signed in there. */
export async function beginPlanSignIn(options: SignInOptions): Promise<{ account: Promise<PlanAccount> }> {
  const { service, hostId, knownClientId, asksAgain, signal, openAddress } = options;
  const addresses = await findAddresses(service);
  const listener = await listenForAuthorization({ within: WITHIN_MS, signal });
  const [verifier, nonce] = [randomBytes(48).toString("base64url"), randomBytes(24).toString("base64url")];
  const url = new URL(addresses.authorization_endpoint);
  const asked = {
    response_type: "code",
    client_id: knownClientId ?? service.clientId,
    ...(!knownClientId && { agent_name_hint: "Norvane" }),
    ext_agent_host_id: hostId,
    scope: SCOPE,
    resource: service.apiUrl,
    redirect_uri: listener.address,
    state: listener.state,
    nonce,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    ...(asksAgain && { prompt: "consent" }),
  };
  for (const [name, value] of Object.entries(asked)) url.searchParams.set(name, value);
  try {
    await openAddress(url.href);
  } catch (error) {
    listener.close();
    throw error;
  }
  return { account: finish() };

  async function finish(): Promise<PlanAccount> {
    const told = await listener.answer;
    const code = told.get("code");
    if (!code) throw new HostFailure("REFUSED", "The service has refused the sign-in.");
    const clientId = told.get("client_id") ?? knownClientId ?? service.clientId;
    const answer = await askForTokens(addresses.token_endpoint, {
      grant_type: "authorization_code",
      client_id: clientId,
      code,
      code_verifier: verifier,
      redirect_uri: listener.address,
      resource: service.apiUrl,
    });
    if (!answer.refresh_token || !answer.id_token)
      throw new HostFailure("REFUSED", "The service has left something out of its answer.");
    const { createRemoteJWKSet, jwtVerify } = await import("jose");
    const { payload } = await jwtVerify(answer.id_token, createRemoteJWKSet(new URL(addresses.jwks_uri)), {
      issuer: addresses.issuer,
      audience: clientId,
    });
    if (payload["nonce"] !== nonce)
      throw new HostFailure("REFUSED", "This answer belongs to another sign-in.");
    if (answer.scope !== undefined && !answer.scope.split(" ").includes(PLAN_SCOPE))
      throw new HostFailure("NO_PLAN", "The person hasn't allowed their plan.");
    return { clientId, tokens: tokensOf(answer, answer.refresh_token) };
  }
}

/** Fails with "SIGNED_OUT" when the service doesn't know the sign-in any more. */
export async function renewPlanTokens(service: PlanService, account: PlanAccount): Promise<PlanTokens> {
  const { token_endpoint } = await findAddresses(service);
  const answer = await askForTokens(token_endpoint, {
    grant_type: "refresh_token",
    client_id: account.clientId,
    refresh_token: account.tokens.refresh,
  });
  return tokensOf(answer, answer.refresh_token ?? account.tokens.refresh);
}

/** Has the service forget the sign-in, too, where it offers that. */
export async function revokePlanTokens(
  service: PlanService,
  { clientId, tokens }: PlanAccount,
): Promise<void> {
  const { revocation_endpoint: address } = await findAddresses(service);
  if (address) await send(address, { client_id: clientId, token: tokens.refresh });
}

const addressesIn = z.object({
  issuer: z.string(),
  authorization_endpoint: z.url(),
  token_endpoint: z.url(),
  jwks_uri: z.url(),
  revocation_endpoint: z.url().optional(),
});

async function findAddresses({ issuer }: PlanService) {
  const answer = await fetch(`${issuer}/.well-known/openid-configuration`, {
    redirect: "error",
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  if (!answer.ok) throw new HostFailure("UNREACHABLE", `The service answers ${answer.status}.`);
  const addresses = addressesIn.parse(await answer.json());
  if (addresses.issuer.replace(/\/+$/, "") !== issuer)
    throw new HostFailure("REFUSED", "The service calls itself by another name.");
  return addresses;
}

const tokensIn = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1).optional(),
  id_token: z.string().optional(),
  expires_in: z.number().positive().default(3_600),
  scope: z.string().optional(),
});

async function askForTokens(address: string, fields: Record<string, string>) {
  const answer = await send(address, fields);
  const body: unknown = await answer.json().catch(() => null);
  if (answer.ok) return tokensIn.parse(body);
  const { error } = z.object({ error: z.string() }).catch({ error: "" }).parse(body);
  // its own words may hold what was sent
  throw new HostFailure(
    error === "invalid_grant" ? "SIGNED_OUT" : "REFUSED",
    `The service gives no tokens (${answer.status}).`,
  );
}

const send = (address: string, fields: Record<string, string>) =>
  fetch(address, {
    method: "POST",
    body: new URLSearchParams(fields),
    redirect: "error",
    signal: AbortSignal.timeout(PATIENCE_MS),
  });

const tokensOf = ({ access_token, expires_in }: z.infer<typeof tokensIn>, refresh: string): PlanTokens => ({
  access: access_token,
  refresh,
  expiresAt: Date.now() + expires_in * 1000,
});
