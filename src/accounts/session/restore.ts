/*
 * Decides at startup whether the window begins signed in or signed out. An unfinished sign-out is
 * completed first; otherwise the stored session is loaded, renewed if it is about to expire, and
 * started. Someone may sign in or out during the waits, so the result is dropped when the session
 * has changed meanwhile.
 */
import type { AccountUser } from "#protocol/api/auth.ts";
import { norvane, readThroughRestart } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight, withTimeout } from "#src/services/flow.ts";
import i18n, { loadWorkbenchTexts } from "#src/services/i18n.ts";
import { dropAccountRecords } from "#src/services/persist.ts";
import { useOrganizationStore } from "../organizationStore.ts";
import { RENEW_BEFORE_EXPIRY_MINUTES, RENEWAL_PATIENCE_MS } from "./constants.ts";
import {
  log,
  refreshProfileInBackground,
  type Session,
  sessions,
  startSession,
  syncLanguage,
} from "./session.ts";
import { signedOutMark } from "./signedOutMark.ts";
import { endExpiredSession, finishSignOut, whenSignedOut } from "./signOut.ts";
import { type AuthStore, SIGNED_OUT } from "./state.ts";

/**
 * Calls that come while a restore is running share it, so the session isn't started twice.
 */
const restores = singleFlight<void>();

export const loadAuthFromStorage = (store: AuthStore): Promise<void> =>
  restores.run("", () => restore(store));

async function restore(store: AuthStore): Promise<void> {
  await whenSignedOut();
  // Taken after the wait for a sign-out, so that this one's own changes don't count, and asked
  // again after the later waits.
  const isUnchanged = sessions.watch();
  try {
    // The await keeps a failure within this try; a bare return of the promise would pass the catch
    // by.
    if (signedOutMark.isSet()) return await finishSignOut(store);
    const stored = await loadStored();
    if (!isUnchanged()) return;
    if (!stored) return startSignedOut(store);

    // Neither needs the other, so they run side by side and the window waits only for the slower
    // one.
    const [session] = await Promise.all([renewedIfExpiring(stored), loadWorkbenchTexts()]);
    if (!isUnchanged()) return;
    if (!session) {
      log.warn("Startup token refresh rejected and credentials cleared, entering unauthenticated");
      return await endExpiredSession(store);
    }

    startSession(store, session);
    log.info("Auth restored from storage → authenticated:", session.user?.id);
    void syncLanguage();
    void refreshProfileInBackground(store);
  } catch (error) {
    log.error("Failed to load auth info (entering unauthenticated):", error);
    const text = i18n.t("auth:errors.loadAuthFailed", "无法读取登录状态，请重新登录");
    // A session that has begun meanwhile must not be overwritten by the failure of this older
    // attempt.
    if (isUnchanged()) store.setState({ ...SIGNED_OUT, error: text });
  }
}

async function loadStored(): Promise<Session | null> {
  const stored = await readThroughRestart(async () => norvane()?.auth?.load?.());
  return stored?.accessToken ? { ...stored, user: stored.user as AccountUser | null } : null;
}

/** A fresh session, the old one when there is no way to renew it now, or nothing when it was refused. */
async function renewedIfExpiring(stored: Session): Promise<Session | null> {
  if (!stored.refreshToken || !(await isAccessTokenExpiringSoon())) return stored;
  log.info("Token expiring soon, attempting refresh...");
  // a renewal that takes longer goes on: its outcome then reaches the session that has begun
  const isRenewed = Boolean(await withTimeout(apiService.tryRefreshTokens(), RENEWAL_PATIENCE_MS, null));
  // Read again for two reasons: after a renewal the new tokens are there, and after a failure a
  // missing session means that it was refused. A read that fails counts as missing.
  const current = await loadStored().catch(() => null);
  if (isRenewed) {
    log.info("Startup token refresh succeeded");
    // The renewed record may lack the user, who is then taken from the old one.
    return current ? { ...current, user: current.user ?? stored.user } : stored;
  }
  if (!current) return null;
  log.warn("Startup token refresh failed transiently, using existing token");
  return stored;
}

async function isAccessTokenExpiringSoon(): Promise<boolean> {
  try {
    const answer = await readThroughRestart(async () =>
      norvane()?.auth?.isTokenExpiringSoon?.(RENEW_BEFORE_EXPIRY_MINUTES),
    );
    // No host, no success or an error all count as not expiring: the window then starts with the
    // token it has.
    return Boolean(answer?.success && answer.isExpiring);
  } catch (error) {
    log.warn("Token expiry check failed:", error);
    return false;
  }
}

function startSignedOut(store: AuthStore): void {
  // credentials that have vanished leave these behind
  if (useOrganizationStore.getState().organizations.length > 0) useOrganizationStore.getState().clearAll();
  dropAccountRecords();
  store.setState(SIGNED_OUT);
  log.info("No stored auth → unauthenticated");
}
