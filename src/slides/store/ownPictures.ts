import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/**
 * What was put into decks in this window, by the ids of the files: it shows from here at once, whether the server has it
 * already or not.
 */
export const useOwnPictures = create<{ addresses: Readonly<Record<string, string>> }>(() => ({
  addresses: {},
}));

export const showOwnPicture = (id: string, file: File): void =>
  useOwnPictures.setState(({ addresses }) => ({
    addresses: { ...addresses, [id]: addresses[id] ?? URL.createObjectURL(file) },
  }));

registerStoreReset("slides:ownPictures", useOwnPictures);
