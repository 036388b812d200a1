/*
 * Runs a browser sign-in with an authorization code and a PKCE proof. A local listener opens
 * first, because the backend needs its state and address to build the page to open. The code that
 * comes back to the listener is then exchanged for an access token through the backend.
 */
import { createHash, randomBytes } from "node:crypto";
import { INTEGRATION } from "#protocol/api/connector.ts";
import { listenForAuthorization } from "../auth/listener.ts";
import { HostFailure } from "../core/failure.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";

interface GitHubOptions {
  requests: Pick<OwnRequests, "call">;
  userId: string;
  organizationId: string;
  within: number;
  signal: AbortSignal;
  openAddress(address: string): Promise<unknown>;
}

/** The person signs in to GitHub with their browser; the backend, which knows Norvane's secret, gets the token. */
export async function runGitHubConnectorOAuth(options: GitHubOptions): Promise<{ accessToken: string }> {
  const { requests, userId, organizationId, within, signal, openAddress } = options;
  // 48 random bytes make 64 base64url characters, within PKCE's range of 43 to 128. The first call
  // carries only the hash; the verifier itself goes out with the code.
  const verifier = randomBytes(48).toString("base64url");
  const listener = await listenForAuthorization({ within, signal });
  try {
    const { authorize_url } = await requests.call(userId, INTEGRATION.START_GITHUB, {
      method: "POST",
      body: {
        organization_id: organizationId,
        state: listener.state,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
        return_address: listener.address,
      },
    });
    await openAddress(authorize_url);
    const told = await listener.answer;
    const code = told.get("code");
    if (!code) {
      const words = told.get("error_description");
      throw words ? new HostFailure("REFUSED", words) : new HostFailure("SIGN_IN_REFUSED", "未收到授权凭证");
    }
    const { access_token: accessToken } = await requests.call(userId, INTEGRATION.REDEEM_GITHUB, {
      method: "POST",
      body: { code, code_verifier: verifier, return_address: listener.address },
    });
    return { accessToken };
  } finally {
    // Runs after success and failure alike, so the listener doesn't outlive the attempt.
    listener.close();
  }
}
