import { norvane } from "#src/bridge/host.ts";
import { apiService, type LogoutReason } from "#src/services/api.ts";
import { withTimeout } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { type ResetEvents, runAllResetActions } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { useOrganizationStore } from "../organizationStore.ts";
import { SIGN_OUT_STEP_LIMIT_MS } from "./constants.ts";
import { log, sessions } from "./session.ts";
import { signedOutMark } from "./signedOutMark.ts";
import { type AuthStore, SIGNED_OUT } from "./state.ts";

interface Owner {
  userId: string;
  organizationId: string;
}

let running: Promise<void> | undefined;
let beforeLogout: ((accessToken: string | null) => void) | undefined;

/** Told at the very beginning, with the last token that still counts. Nothing waits for it. */
export function setPreLogoutHook(hook: typeof beforeLogout): void {
  beforeLogout = hook;
}

/** A sign-out that is still clearing up would take the next user's data along. */
export const whenSignedOut = (): Promise<void> => running ?? Promise.resolve();

export async function logout(store: AuthStore, reason: LogoutReason = "manual"): Promise<void> {
  if (running) return;
  const { authPhase, accessToken, refreshToken } = store.getState();
  if (authPhase !== "authenticated" && !accessToken && !refreshToken)
    return log.info("Logout skipped (already unauthenticated):", reason);
  await exclusively(() => endSession(store, reason));
}

/** Follows another window that has signed the account out: it cares for the server and the host. */
export async function followSignOut(store: AuthStore, reason: LogoutReason): Promise<void> {
  if (running) return running;
  if (store.getState().authPhase === "authenticated") await exclusively(() => forgetUser(store, reason));
}

/** The stored session can't be renewed any more. */
export const endExpiredSession = (store: AuthStore): Promise<void> =>
  exclusively(() => forgetUser(store, "token_expired"));

/** The last sign-out broke off, or could not delete the credentials. */
export const finishSignOut = (store: AuthStore): Promise<void> =>
  exclusively(async () => {
    log.warn("the last sign-out was not complete: finishing it");
    await forgetUser(store, null, signedOutMark.reason());
    if (await clearCredentials()) signedOutMark.remove();
  });

function exclusively(work: () => Promise<void>): Promise<void> {
  running = work().finally(() => (running = undefined));
  return running;
}

async function endSession(store: AuthStore, reason: LogoutReason): Promise<void> {
  const { authPhase, user, accessToken } = store.getState();
  const hadAuth = authPhase === "authenticated";
  const lastToken = apiService.authToken ?? accessToken;
  log.info("Logout started:", { reason, hadAuth });
  signedOutMark.set(reason);
  runPreLogoutHook(lastToken);
  const owner = ownerOfLocalData(user?.id);

  apiService.clearAuth();
  const isCleared = await clearCredentials(lastToken, reason);
  // only now: the other windows would take the server's goodbye for somebody else's doing
  if (hadAuth) signOutOnServer(lastToken);
  await forgetUser(store, reason);
  await resetAccountSync(owner);
  if (isCleared || (await retryClearing())) signedOutMark.remove();
  log.info("Logout completed, all business data cleared:", reason);
}

/** The screens of the user go first, then everything that stands behind them. */
async function forgetUser(
  store: AuthStore,
  logoutReason: LogoutReason | null,
  cause = logoutReason,
): Promise<void> {
  sessions.cancel();
  apiService.clearAuth();
  store.setState({ ...SIGNED_OUT, logoutReason, error: null });
  await runAllResetActions(resetReasonOf(cause));
}

function resetReasonOf(reason: LogoutReason | null): ResetEvents["reset"] {
  if (reason === "session_revoked") return reason;
  return reason === "manual" ? "logout" : "token_refresh_failed";
}

function runPreLogoutHook(accessToken: string | null): void {
  try {
    beforeLogout?.(accessToken);
  } catch (error) {
    log.warn("pre-logout hook failed:", error);
  }
}

function ownerOfLocalData(userId: string | undefined): Owner | undefined {
  const organizationId = useOrganizationStore.getState().selectedOrganization?.id;
  return userId && organizationId ? { userId, organizationId } : undefined;
}

/**
 * Ends the session on the server, with the token as it was: by the time the request leaves, the window has forgotten
 * it.
 */
function signOutOnServer(accessToken: string | null): void {
  apiService
    .logout(accessToken)
    .catch((error) => log.warn("Server-side logout failed (local cleanup unaffected):", error));
}

/** Whether the host has no credentials any more. */
async function clearCredentials(endedToken?: string | null, reason?: LogoutReason): Promise<boolean> {
  const clear = norvane()?.auth?.clear;
  if (!clear) return true;
  try {
    const answer = await withTimeout(clear(endedToken, reason), SIGN_OUT_STEP_LIMIT_MS, undefined);
    if (answer?.success) return true;
    log.error("the host did not clear the credentials:", answer ?? "no answer in time");
  } catch (error) {
    log.error("Logout failed (forcing unauthenticated):", error);
  }
  return false;
}

/** The mark that stays behind keeps the next start from signing in; the user should know all the same. */
async function retryClearing(): Promise<boolean> {
  // somebody has signed in since, and the credentials are theirs
  if (!signedOutMark.isSet()) return true;
  if (await clearCredentials()) return true;
  toast.warning(
    i18n.t(
      "auth:signOut.credentialsLeft",
      "你已退出登录，但本机保存的登录凭据未能删除。下次启动时会再次尝试。",
    ),
    { id: "credentials-left", duration: 0 },
  );
  return false;
}

async function resetAccountSync(owner: Owner | undefined): Promise<void> {
  const reset = norvane()?.agentEngine?.resetAccountSync;
  if (!owner || !reset)
    return log.warn("reset-account-sync skipped — local sync dir for this account will NOT be cleaned", {
      hasOwner: Boolean(owner),
      hasIpc: Boolean(reset),
    });
  try {
    const late = { success: false, clearedFiles: 0, error: "no answer in time" };
    const answer = await withTimeout(reset(owner), SIGN_OUT_STEP_LIMIT_MS, late);
    if (answer.success)
      return log.info("reset-account-sync done:", { ...owner, clearedFiles: answer.clearedFiles });
    log.warn("reset-account-sync returned failure — local sync dir may still contain residual transcripts:", {
      ...owner,
      error: answer.error,
    });
  } catch (error) {
    log.warn("reset-account-sync IPC threw (ignored, logout continues):", error);
  }
}
