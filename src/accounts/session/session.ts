import type { AccountUser } from "#protocol/api/auth.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService, type RenewedSession } from "#src/services/api.ts";
import { latestOnly, withTimeout } from "#src/services/flow.ts";
import { loadAllTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { setUploadPresets } from "#src/services/uploadRules.ts";
import { useLanguagePreferenceStore } from "../useLanguagePreferenceStore.ts";
import { useUserProfileCache } from "../userProfileCache.ts";
import { LANGUAGE_PATIENCE_MS } from "./constants.ts";
import type { AuthStore } from "./state.ts";

export const log = createLogger("Auth");

/** Counts sessions: what was asked in one must not arrive in the next. */
export const sessions = latestOnly();

export interface Session {
  accessToken: string;
  refreshToken: string;
  user: AccountUser | null;
}

/** Has the window work for this user from here on. What comes with it doesn't hold them up. */
export function startSession(store: AuthStore, session: Session): void {
  sessions.cancel();
  apiService.setAuthToken(session.accessToken);
  store.setState({
    ...session,
    authPhase: "authenticated",
    isLoading: false,
    error: null,
    logoutReason: null,
  });
  if (session.user) syncImProfileCache(session.user);
  void loadUploadConfigPresets();
}

/**
 * Changes to the user's language before the first screen: that must not change its language under their eyes, nor name
 * things in another.
 */
export async function speakUsersLanguage(): Promise<void> {
  await withTimeout(syncLanguage(), LANGUAGE_PATIENCE_MS, undefined);
  await loadAllTexts();
}

/** The session goes on with new tokens, or with what another window has changed about the user. */
export function continueSession(store: AuthStore, renewed: RenewedSession): void {
  const { authPhase, user: before } = store.getState();
  if (authPhase !== "authenticated") return;
  const user = (renewed.user as AccountUser | null) ?? before;
  const { accessToken, refreshToken } = renewed;
  apiService.setAuthToken(accessToken);
  store.setState({ accessToken, user, ...(refreshToken && { refreshToken }) });
  if (user && user.revision !== before?.revision) syncImProfileCache(user);
}

/** Shows a fresh profile everywhere, in the other windows too. */
export async function takeProfile(store: AuthStore, user: AccountUser): Promise<void> {
  store.setState({ user });
  syncImProfileCache(user);
  const { accessToken, refreshToken } = store.getState();
  if (!accessToken || !refreshToken) return;
  try {
    await norvane()?.auth?.save?.(accessToken, refreshToken, { ...user });
  } catch (error) {
    log.warn("the host did not take the new profile:", error);
  }
}

export async function refreshProfileInBackground(store: AuthStore): Promise<void> {
  const isSameSession = sessions.watch();
  try {
    const user = await apiService.getProfile();
    if (isSameSession()) await takeProfile(store, user);
  } catch (error) {
    log.warn("profile refresh failed:", error);
  }
}

function syncImProfileCache({ id, nickname, username, avatar, avatar_version, revision }: AccountUser): void {
  useUserProfileCache.getState().learnAccount({ id, nickname, username, avatar, avatar_version, revision });
}

/** Takes over the language that the user has chosen on another machine. */
export async function syncLanguage(): Promise<void> {
  try {
    await useLanguagePreferenceStore.getState().syncFromServer();
  } catch (error) {
    log.warn("i18n sync failed:", error);
  }
}

/** Loads the server's rules for uploads. Without an answer those of the last one, or our own, go on. */
async function loadUploadConfigPresets(): Promise<void> {
  try {
    const { presets } = await apiService.call(STORAGE.UPLOAD_CONFIG);
    if (presets) setUploadPresets(presets);
  } catch (error) {
    log.warn("upload presets not loaded:", error);
  }
}
