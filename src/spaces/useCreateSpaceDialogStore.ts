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
  /** What happens with the new workspace; by default the window enters it. */
  onCreated: ((spaceId: string) => void) | null;
  /** Opens the dialog for a workspace on this device. */
  openCreate(onCreated?: (spaceId: string) => void): void;
  openCreateForDaemon(
    installationId: string,
    deviceName: string,
    onCreated?: (spaceId: string) => void,
  ): void;
  close(): void;
}

/** The dialog that creates a workspace. */
export const useCreateSpaceDialogStore = create<CreateSpaceDialogState>()((set) => ({
  isOpen: false,
  remote: null,
  onCreated: null,
  openCreate: (onCreated) => set({ isOpen: true, remote: null, onCreated: onCreated ?? null }),
  openCreateForDaemon: (installationId, deviceName, onCreated) =>
    set({ isOpen: true, remote: { installationId, deviceName }, onCreated: onCreated ?? null }),
  close: () => set({ isOpen: false, remote: null, onCreated: null }),
}));

registerStoreReset("create-space-dialog", useCreateSpaceDialogStore);
