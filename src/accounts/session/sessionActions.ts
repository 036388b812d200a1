import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { loadAuthFromStorage } from "./restore.ts";
import { continueSession, log, refreshProfileInBackground, sessions, takeProfile } from "./session.ts";
import { logout } from "./signOut.ts";
import type { AuthStore, SessionActions } from "./state.ts";

export function sessionActions(store: AuthStore): SessionActions {
  return {
    logout: (reason) => logout(store, reason),
    loadAuthFromStorage: () => loadAuthFromStorage(store),

    async refreshAuthToken() {
      try {
        // everybody who needs a new token shares one renewal
        const { access_token, refresh_token, user } = await apiService.refreshToken();
        continueSession(store, { accessToken: access_token, refreshToken: refresh_token, user });
      } catch (error) {
        // credentials that were refused are gone by now
        if (apiService.authToken) log.warn("Token refresh failed transiently, keeping credentials:", error);
        else {
          log.error("Token refresh failed, logging out (token_expired):", error);
          await logout(store, "token_expired");
        }
        throw error;
      }
    },

    async followProfile(revision) {
      const { user } = store.getState();
      if (user && user.revision < revision) await refreshProfileInBackground(store);
    },

    async updateProfile(fields) {
      const isSameSession = sessions.watch();
      store.setState({ isLoading: true, error: null });
      try {
        await apiService.updateProfile(fields);
        const user = await apiService.getProfile();
        if (!isSameSession()) return;
        await takeProfile(store, user);
      } catch (error) {
        const whatFailed = i18n.t("auth:errors.updateProfileFailed", "个人资料更新失败，请重试");
        if (isSameSession()) store.setState({ error: failureText(error, whatFailed) });
        throw error;
      } finally {
        if (isSameSession()) store.setState({ isLoading: false });
      }
    },
  };
}
