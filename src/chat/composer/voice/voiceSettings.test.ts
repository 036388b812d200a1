/*
 * Checks that the voice store starts from what localStorage holds.
 */
import { expect, it } from "vitest";
import { PERSIST_KEYS } from "#src/services/persist.ts";

it("a person's words for speaking are there again after the next start", async () => {
  const state = { enabled: false, hotwords: ["Ada"], rules: [{ from: "a b", to: "AB", enabled: true }] };
  localStorage.setItem(PERSIST_KEYS.voice, JSON.stringify({ state, version: 0 }));
  // Imported only here, so that the store is created after the saved entry exists.
  const { useVoiceSettingsStore } = await import("./useVoiceSettingsStore.ts");
  expect(useVoiceSettingsStore.getState()).toMatchObject(state);
});
