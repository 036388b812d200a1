import type { HostTurnState } from "#protocol/host/agentEngine.ts";

/**
 * What the organisations and spaces ask of rooms that stand above them. The boot fills it in once a window;
 * before that every question has no answer.
 */
export interface AppShellBridge {
  setActiveSpace(
    spaceId: string | null,
    crawlspaceId: string | null,
    organizationId: string | null,
    workingDir?: string | null,
  ): void;
  resetChatClient(): void;
  closeAuxiliaryPanels(): void;
  /** Drops what is kept for spaces outside the list. */
  purgeInvalidSpaceDerivedState(spaceIds: string[]): void;
  getCurrentDeviceId(): string | null;
  pushHostTurnState(state: HostTurnState): void;
  resolveCrawlspaceId(spaceId: string): string | null;
  onSpaceDeleted(spaceId: string): void;
  clearExternalArchivesForWorkspace(workspace: {
    organizationId: string;
    workspaceId: string;
    workingDir?: string | null;
  }): Promise<void>;
  getDeviceFingerprint(): string | null;
}

export interface AppShellRuntime {
  getCurrentUserId(): string | null;
  bridge: AppShellBridge;
}

let runtime: AppShellRuntime | undefined;

export function configureAppShell(next: AppShellRuntime): void {
  runtime = next;
}

export const getRuntime = (): AppShellRuntime | undefined => runtime;
