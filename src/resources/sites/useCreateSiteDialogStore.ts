import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

export interface NewSite {
  name: string;
  /** The name of the site's template, one of `SITE_TEMPLATES`. */
  template: string;
}

interface CreateSiteDialogState {
  isOpen: boolean;
  /** Asks for a name and a template; null when the person changed their mind. */
  open(): Promise<NewSite | null>;
  close(result: NewSite | null): void;
}

let answer: ((result: NewSite | null) => void) | undefined;

export const useCreateSiteDialogStore = create<CreateSiteDialogState>()((set) => ({
  isOpen: false,
  open() {
    answer?.(null);
    set({ isOpen: true });
    return new Promise((resolve) => (answer = resolve));
  },
  close(result) {
    set({ isOpen: false });
    answer?.(result);
    answer = undefined;
  },
}));

registerStoreReset("create-site-dialog", useCreateSiteDialogStore);
