/*
 * Holds one persisted flag that starts out false; the store has no actions, so changes go through
 * setState, and it takes part in resets and in sharing between windows.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** Whether the person knows already that conversations can be brought over. */
export const useImportHintStore = create<{ isSeen: boolean }>()(
  persist(
    () => ({ isSeen: false }),
    withPersistSafety<{ isSeen: boolean }>({ name: PERSIST_KEYS.importHint, version: 1 }),
  ),
);
registerStoreReset("import-hint", useImportHintStore);
shareBetweenWindows(useImportHintStore);
