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
  closeAuxiliaryPanels(): void;
  /** Drops what is kept for spaces outside the list. */
  purgeInvalidSpaceDerivedState(spaceIds: string[]): void;
  resolveCrawlspaceId(spaceId: string): string | null;
  onSpaceDeleted(spaceId: string): void;
  clearExternalArchivesForWorkspace(workspace: {
    organizationId: string;
    workspaceId: string;
    workingDir?: string | null;
  }): Promise<void>;
}

let bridge: AppShellBridge | undefined;

export function configureAppShell(next: AppShellBridge): void {
  bridge = next;
}

export const appShell = (): AppShellBridge | undefined => bridge;
