/*
 * Holds the chosen interface language, applies it, saves it to the account and follows the choice
 * made in other windows. A local choice is marked in localStorage until the account has it, and
 * this mark decides the direction of the next sync: with it the choice is sent, without it the
 * account's language is fetched. The actions don't set resolvedLanguage; it follows the
 * languageChanged event of i18n.
 */
import { create } from "zustand";
import { AUTH } from "#protocol/api/auth.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import i18n, { changeUiLanguage, getCurrentLanguage } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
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
  /** Takes over what the signed-in user chose elsewhere, unless they have just chosen here. */
  syncFromServer(): Promise<void>;
}

const log = createLogger("Language");

export const useLanguagePreferenceStore = create<LanguagePreferenceState>()((set, get) => ({
  preference: asPreference(readStoredPreference()) ?? startLanguage(),
  resolvedLanguage: getCurrentLanguage(),
  async setPreference(preference) {
    set({ preference });
    await changeUiLanguage(preference);
    // Marked before the request, so that a failed one leaves the mark: "de-DE" chosen offline is
    // logged as not saved, and the next sync sends it.
    unsent.set();
    if (accounts().userId()) await send(preference).catch((error) => log.warn("not saved yet:", error));
  },
  async syncFromServer() {
    if (unsent.isSet()) return send(get().preference);
    const { language } = await apiService.call(AUTH.LANGUAGE);
    const preference = asPreference(language);
    // A language that asPreference can't read leaves the current choice in place.
    if (!preference) return;
    set({ preference });
    await changeUiLanguage(preference);
  },
}));

/** A choice that was made without a connection, or before the sign-in. It goes to the account as soon as it can. */
const unsent = {
  key: `${PERSIST_KEYS.i18n}:unsent`,
  isSet: () => localStorage.getItem(unsent.key) !== null,
  remove: () => localStorage.removeItem(unsent.key),
  set() {
    try {
      localStorage.setItem(unsent.key, "1");
    } catch (error) {
      // The choice still applies in this window; without the mark, though, a sync fetches instead
      // of sending.
      log.warn("the account may bring its last language back:", error);
    }
  },
};

async function send(language: UiLanguagePreference): Promise<void> {
  await apiService.call(AUTH.SET_LANGUAGE, { method: "PUT", body: { language } });
  // Another choice may have been made while the request ran, and the mark then belongs to that
  // one. With "de-DE" under way and "es-ES" chosen meanwhile, the answer for "de-DE" leaves the
  // mark standing.
  if (useLanguagePreferenceStore.getState().preference === language) unsent.remove();
}

// Without this, a choice left unsent by one user would be sent to the account of the next.
registerResetAction("language", "reset", unsent.remove);
registerResetAction("language", "reconnected", () =>
  unsent.isSet() ? useLanguagePreferenceStore.getState().syncFromServer() : undefined,
);

i18n.on("languageChanged", () =>
  useLanguagePreferenceStore.setState({ resolvedLanguage: getCurrentLanguage() }),
);
window.addEventListener("storage", followOtherWindows);

/**
 * The browser fires storage events only in the windows that did not write. So this one just
 * applies the choice, and leaves the mark and the request to the window where it was made.
 */
function followOtherWindows(event: StorageEvent): void {
  const preference = event.key === PERSIST_KEYS.i18n && asPreference(event.newValue);
  if (!preference || preference === useLanguagePreferenceStore.getState().preference) return;
  useLanguagePreferenceStore.setState({ preference });
  void changeUiLanguage(preference);
}

/**
 * "system" is a choice but not a language, so it passes by the normalisation.
 */
function asPreference(value: string | null): UiLanguagePreference | undefined {
  return value === "system" ? value : normalizeUiLanguage(value);
}
