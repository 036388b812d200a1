/*
 * Checks which way a language travels between this window and the account. A fake host stands for
 * the server: the variable language is the account's copy, and isAway makes each request throw.
 * The store and its reset actions are the real ones, and the logout after each test clears what
 * the store left behind.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { useLanguagePreferenceStore } from "./useLanguagePreferenceStore.ts";

const { setPreference, syncFromServer } = useLanguagePreferenceStore.getState();
const shown = () => useLanguagePreferenceStore.getState().resolvedLanguage;
/** The language of the account, as the server has it. */
let language: string;
let isAway: boolean;

beforeEach(() => {
  language = "fr-FR";
  isAway = false;
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  fillAccountsPort({ userId: () => "me" });
  window.Norvane = {
    async apiRequest({ method, body }: ApiProxyRequest) {
      if (isAway) throw new Error("network error");
      // A PUT overwrites the account's copy and other requests leave it; both are answered with
      // the language that then holds.
      if (method === "PUT") ({ language } = JSON.parse(body!));
      return { status: 200, headers: {}, data: { success: true, data: { language } } };
    },
  } as never;
});
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("a language that is chosen without a connection stays, and reaches the account later", async () => {
  isAway = true;
  await setPreference("de-DE");
  isAway = false;
  await syncFromServer();
  expect([shown(), language]).toEqual(["de-DE", "de-DE"]);

  // The same again, but here the reconnection's reset action has to deliver the choice, without a
  // direct call to syncFromServer.
  isAway = true;
  await setPreference("es-ES");
  isAway = false;
  await runResetActions("reconnected", "o1");
  expect(language).toBe("es-ES");
});

test("whoever signs in finds their language, unless they have just chosen another one", async () => {
  await syncFromServer();
  expect(shown()).toBe("fr-FR");

  // The order matters: the choice comes after the logout, so it isn't wiped by it, and with no
  // user it stays unsent until somebody else signs in.
  await runAllResetActions("logout");
  fillAccountsPort({ userId: () => null });
  await setPreference("en-US");
  fillAccountsPort({ userId: () => "somebody else" });
  await syncFromServer();
  expect([shown(), language]).toEqual(["en-US", "en-US"]);

  // This choice reaches the account at once, so nothing is left unsent and the next sync fetches
  // "fr-FR".
  await setPreference("de-DE");
  await runAllResetActions("logout");
  language = "fr-FR";
  await syncFromServer();
  expect(shown()).toBe("fr-FR");
});
