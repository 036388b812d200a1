import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

interface RemoteInstallation {
  installationId: string;
  deviceName: string;
}

interface CreateSpaceDialogState {
  isOpen: boolean;
  /** Where the new workspace works; this installation when empty. */
  remote: RemoteInstallation | null;
  /** On this device. */
  openCreate(): void;
  openCreateForDaemon(installationId: string, deviceName: string): void;
  close(): void;
}

/** The dialog that creates a workspace. */
export const useCreateSpaceDialogStore = create<CreateSpaceDialogState>()((set) => ({
  isOpen: false,
  remote: null,
  openCreate: () => set({ isOpen: true, remote: null }),
  openCreateForDaemon: (installationId, deviceName) =>
    set({ isOpen: true, remote: { installationId, deviceName } }),
  close: () => set({ isOpen: false, remote: null }),
}));

registerStoreReset("create-space-dialog", useCreateSpaceDialogStore);
