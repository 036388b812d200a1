import { create } from "zustand";
import { AUTH } from "#protocol/api/auth.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import i18n, { changeUiLanguage, getCurrentLanguage } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import {
  normalizeUiLanguage,
  readStoredPreference,
  startLanguage,
  type UiLanguagePreference,
} from "#src/services/uiLanguage.ts";

interface LanguagePreferenceState {
  preference: UiLanguagePreference;
  /** The language in effect. */
  resolvedLanguage: string;
  /** Applies at once; a signed-in user finds it on every other machine. */
  setPreference(preference: UiLanguagePreference): Promise<void>;
  /** Takes over what the signed-in user chose elsewhere. */
  syncFromServer(): Promise<void>;
}

const log = createLogger("Language");

export const useLanguagePreferenceStore = create<LanguagePreferenceState>()((set) => ({
  preference: asPreference(readStoredPreference()) ?? startLanguage(),
  resolvedLanguage: getCurrentLanguage(),
  async setPreference(preference) {
    set({ preference });
    await changeUiLanguage(preference);
    if (accounts().userId())
      await apiService
        .call(AUTH.SET_LANGUAGE, { method: "PUT", body: { language: preference } })
        .catch((error) => log.warn("not saved:", error));
  },
  async syncFromServer() {
    const { language } = await apiService.call(AUTH.LANGUAGE);
    const preference = asPreference(language);
    if (!preference) return;
    set({ preference });
    await changeUiLanguage(preference);
  },
}));

i18n.on("languageChanged", () =>
  useLanguagePreferenceStore.setState({ resolvedLanguage: getCurrentLanguage() }),
);
window.addEventListener("storage", followOtherWindows);

function followOtherWindows(event: StorageEvent): void {
  const preference = event.key === PERSIST_KEYS.i18n && asPreference(event.newValue);
  if (!preference || preference === useLanguagePreferenceStore.getState().preference) return;
  useLanguagePreferenceStore.setState({ preference });
  void changeUiLanguage(preference);
}

function asPreference(value: string | null): UiLanguagePreference | undefined {
  return value === "system" ? value : normalizeUiLanguage(value);
}
