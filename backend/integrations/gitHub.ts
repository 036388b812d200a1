import { z } from "zod";
import { INTEGRATION } from "#protocol/api/connector.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody } from "../core/http.ts";
import { requireRole } from "../organizations/rights.ts";
import { integrationFailure } from "./failures.ts";

/** Norvane as GitHub knows it. */
export interface GitHubApp {
  clientId: string;
  clientSecret: string;
  /** The address of GitHub; only tests have another one. */
  address?: string;
}

/**
 * The rights to read and write code, issues and pull requests. GitHub has nothing less that covers private
 * repositories.
 */
const SCOPE = "repo read:org read:user";
const PATIENCE_MS = 20_000;

/** The person's own computer, which waits there for the answer. */
const returnAddress = z.string().regex(/^http:\/\/127\.0\.0\.1:\d{1,5}\/callback$/);
const word = z.string().min(16).max(500);

const requests = {
  start: z.object({
    organization_id: z.string(),
    state: word,
    code_challenge: word,
    code_challenge_method: z.literal("S256"),
    return_address: returnAddress,
  }),
  redeem: z.object({ code: z.string().min(1).max(500), code_verifier: word, return_address: returnAddress }),
};

/** GitHub gives a token only to whoever knows Norvane's secret, which no installation of a person could keep. */
export function gitHubRoutes(backend: Backend, app: GitHubApp | undefined) {
  const { api, sessions } = backend;
  const address = app?.address ?? "https://github.com";

  api.get(INTEGRATION.GITHUB, (c) => {
    sessions.signedIn(c.req);
    return answer<typeof INTEGRATION.GITHUB>(c, { is_set_up: app !== undefined });
  });

  api.post(INTEGRATION.START_GITHUB, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, return_address, ...challenge } = await readBody(c, requests.start);
    requireRole(backend, organization_id, userId);
    if (!app) throw integrationFailure("GITHUB_NOT_SET_UP");
    const query = new URLSearchParams({
      client_id: app.clientId,
      redirect_uri: return_address,
      scope: SCOPE,
      ...challenge,
    });
    return answer<typeof INTEGRATION.START_GITHUB>(c, {
      authorize_url: `${address}/login/oauth/authorize?${query}`,
    });
  });

  api.post(INTEGRATION.REDEEM_GITHUB, async (c) => {
    sessions.signedIn(c.req);
    if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
    const { return_address, ...proof } = await readBody(c, requests.redeem);
    if (!app) throw integrationFailure("GITHUB_NOT_SET_UP");
    const response = await fetch(`${address}/login/oauth/access_token`, {
      method: "POST",
      headers: { accept: "application/json", "content-type": "application/json" },
      body: JSON.stringify({
        client_id: app.clientId,
        client_secret: app.clientSecret,
        redirect_uri: return_address,
        ...proof,
      }),
      redirect: "error",
      signal: AbortSignal.timeout(PATIENCE_MS),
    }).catch((error: Error) => refuse(error.message));
    // a refusal comes with the status of a success
    const told = (await response.json().catch(() => ({}))) as Record<string, unknown>;
    if (typeof told.access_token !== "string" || !told.access_token)
      return refuse(String(told.error_description ?? told.error ?? `HTTP ${response.status}`));
    return answer<typeof INTEGRATION.REDEEM_GITHUB>(c, { access_token: told.access_token });
  });
}

function refuse(reason: string): never {
  throw integrationFailure("GITHUB_REFUSED", { values: { reason: reason.slice(0, 300) } });
}
