import { createHash } from "node:crypto";
import { FEISHU_RETURN_PATH, type FeishuApp } from "#protocol/api/feishu.ts";
import type { Backend } from "../../core/backend.ts";
import { inTurn } from "../../core/inTurn.ts";
import { randomToken } from "../../core/secrets.ts";
import { isoTime, MINUTE, SECOND } from "../../core/time.ts";
import { integrationFailure } from "../failures.ts";
import { FEISHU_ADDRESSES, FEISHU_SCOPES, type FeishuAddresses } from "./addresses.ts";
import { createFeishuClient } from "./client.ts";

const PURPOSE = "feishu";
const PATIENCE_MS = 20 * SECOND;
/** How long somebody may take on Feishu's page. */
const SIGN_IN_TIME = 10 * MINUTE;
/** A token that ends this soon is renewed first. */
const RENEWED_BEFORE = 5 * MINUTE;

interface AppRow extends FeishuApp {
  secret: string;
}

interface Tokens {
  access_token: string;
  refresh_token: string;
  /** Until when it holds, in milliseconds since 1970. */
  until: number;
}

interface SignIn {
  userId: string;
  organizationId: string;
  verifier: string;
  until: number;
}

/** Norvane as Feishu knows it, by organisation, and who of its members has let Norvane read. */
export function createFeishuAccounts(
  backend: Backend,
  /** The addresses of Feishu; only tests have others. */
  addresses?: FeishuAddresses,
) {
  const { db, secrets, now, url } = backend;
  const signIns = new Map<string, SignIn>();

  const addressesOf = ({ region }: FeishuApp) => addresses ?? FEISHU_ADDRESSES[region];
  const returnAddress = () => `${url()}${FEISHU_RETURN_PATH}`;

  const accounts = {
    returnAddress,

    appOf(organizationId: string): FeishuApp | null {
      const app = findApp(organizationId);
      return app ? { region: app.region, app_id: app.app_id } : null;
    },

    /** Sets an organisation's app. Sign-ins belong to the one by which they were made. */
    setApp(organizationId: string, userId: string, app: (FeishuApp & { app_secret: string }) | null) {
      db.transaction(() => {
        const before = accounts.appOf(organizationId);
        if (!app || before?.app_id !== app.app_id || before.region !== app.region)
          db.run`DELETE FROM feishu_accounts WHERE organization_id = ${organizationId}`;
        db.run`DELETE FROM feishu_apps WHERE organization_id = ${organizationId}`;
        if (app)
          db.run`INSERT INTO feishu_apps (organization_id, region, app_id, secret, changed_by, changed_at)
            VALUES (${organizationId}, ${app.region}, ${app.app_id}, ${secrets.encrypt(PURPOSE, app.app_secret)},
              ${userId}, ${isoTime(now())})`;
      });
    },

    isSignedIn: (organizationId: string, userId: string) => tokensOf(organizationId, userId) !== undefined,

    signOut(organizationId: string, userId: string) {
      db.run`DELETE FROM feishu_accounts WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
    },

    /** The page of Feishu on which the person says yes. */
    beginSignIn(organizationId: string, userId: string): string {
      const app = requireApp(organizationId);
      for (const [state, { until }] of signIns) if (until < now()) signIns.delete(state);
      const [state, verifier] = [randomToken(), randomToken()];
      signIns.set(state, { userId, organizationId, verifier, until: now() + SIGN_IN_TIME });
      const query = new URLSearchParams({
        client_id: app.app_id,
        response_type: "code",
        redirect_uri: returnAddress(),
        scope: FEISHU_SCOPES.join(" "),
        state,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
      });
      return `${addressesOf(app).accounts}/open-apis/authen/v1/authorize?${query}`;
    },

    /** Ends a sign-in. Each answer counts once, for whoever began. */
    async endSignIn(state: string, code: string): Promise<SignIn> {
      const signIn = signIns.get(state);
      signIns.delete(state);
      if (!signIn || signIn.until < now()) throw integrationFailure("FEISHU_SIGN_IN_OVER");
      const { organizationId, userId, verifier } = signIn;
      const proof = { code, redirect_uri: returnAddress(), code_verifier: verifier };
      const tokens = await redeem(requireApp(organizationId), { grant_type: "authorization_code", ...proof });
      keep(organizationId, userId, tokens);
      return signIn;
    },

    clientFor(organizationId: string, userId: string, signal?: AbortSignal) {
      return createFeishuClient({
        address: addressesOf(requireApp(organizationId)).api,
        token: (refused) => accessToken(organizationId, userId, refused),
        signal,
      });
    },
  };
  return accounts;

  /** A refresh token is dead as soon as it was used: never two at once, and the new one is kept first of all. */
  function accessToken(organizationId: string, userId: string, refused?: string): Promise<string> {
    return inTurn(`feishu token ${organizationId} ${userId}`, async () => {
      const known = tokensOf(organizationId, userId);
      if (!known) throw integrationFailure("FEISHU_SIGNED_OUT");
      if (known.access_token !== refused && known.until - RENEWED_BEFORE > now()) return known.access_token;
      const renewal = { grant_type: "refresh_token", refresh_token: known.refresh_token };
      const tokens = known.refresh_token
        ? await redeem(requireApp(organizationId), renewal).catch((error) => {
            // only what Feishu itself refuses ends the sign-in
            if (error.code !== "FEISHU_REFUSED") throw error;
          })
        : undefined;
      if (!tokens) {
        accounts.signOut(organizationId, userId);
        throw integrationFailure("FEISHU_SIGNED_OUT");
      }
      keep(organizationId, userId, tokens);
      return tokens.access_token;
    });
  }

  async function redeem(app: AppRow, proof: Record<string, string>): Promise<Tokens> {
    const client_secret = secrets.decrypt(PURPOSE, app.secret);
    if (client_secret === null) throw integrationFailure("FEISHU_NOT_SET_UP");
    const response = await fetch(`${addressesOf(app).accounts}/oauth/v3/token`, {
      method: "POST",
      headers: { "content-type": "application/json; charset=utf-8" },
      body: JSON.stringify({ client_id: app.app_id, client_secret, ...proof }),
      redirect: "error",
      signal: AbortSignal.timeout(PATIENCE_MS),
    }).catch((error: Error) => {
      throw integrationFailure("FEISHU_UNREACHABLE", { values: { reason: error.message } });
    });
    const told = (await response.json().catch(() => ({}))) as Record<string, unknown>;
    const { access_token, refresh_token, expires_in } = told;
    if (typeof access_token !== "string" || !access_token) {
      const reason = String(told.error_description ?? told.msg ?? told.error ?? `HTTP ${response.status}`);
      // a service that is down has refused nobody
      const code = response.status >= 500 ? "FEISHU_UNREACHABLE" : "FEISHU_REFUSED";
      throw integrationFailure(code, { values: { reason: reason.slice(0, 300) } });
    }
    return {
      access_token,
      refresh_token: typeof refresh_token === "string" ? refresh_token : "",
      until: now() + (Number(expires_in) || 0) * SECOND,
    };
  }

  function keep(organizationId: string, userId: string, tokens: Tokens) {
    db.run`INSERT OR REPLACE INTO feishu_accounts (organization_id, user_id, tokens)
      VALUES (${organizationId}, ${userId}, ${secrets.encrypt(PURPOSE, JSON.stringify(tokens))})`;
  }

  function tokensOf(organizationId: string, userId: string): Tokens | undefined {
    const row = db.get<{ tokens: string }>`SELECT tokens FROM feishu_accounts
      WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
    const tokens = row && secrets.decrypt(PURPOSE, row.tokens);
    return tokens ? (JSON.parse(tokens) as Tokens) : undefined;
  }

  function findApp(organizationId: string) {
    return db.get<AppRow>`SELECT region, app_id, secret FROM feishu_apps
      WHERE organization_id = ${organizationId}`;
  }

  function requireApp(organizationId: string): AppRow {
    const app = findApp(organizationId);
    if (!app) throw integrationFailure("FEISHU_NOT_SET_UP");
    return app;
  }
}

export type FeishuAccounts = ReturnType<typeof createFeishuAccounts>;
