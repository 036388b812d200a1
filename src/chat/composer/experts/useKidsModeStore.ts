import { create } from "zustand";
import { persist } from "zustand/middleware";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** Whether a child writes here: then companions stand above the message. */
export const useKidsModeStore = create<{ isOn: boolean }>()(
  persist(
    () => ({ isOn: false }),
    withPersistSafety<{ isOn: boolean }>({ name: PERSIST_KEYS.kidsMode, version: 1 }),
  ),
);
registerStoreReset("kids-mode", useKidsModeStore);
shareBetweenWindows(useKidsModeStore);
