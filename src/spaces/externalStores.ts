/** What the space list asks of the conversations, which stand beside the workspaces in it. */
export interface ExternalStoreAdapters {
  /**
   * Functions and not values, so that each use asks anew.
   */
  im: {
    getConversations(): readonly { id: string; organization_id?: string }[];
    getUnreadCounts(): Readonly<Record<string, number>>;
    isLoading(): boolean;
    getError(): string | null;
    openIM(): void;
    closeIM(): void;
    setCurrentConversation(conversationId: string | null): void;
    isIMActive(): boolean;
    isContactsViewActive(): boolean;
    getCurrentConversationId(): string | null;
    reset(): void;
  };
  getLastUsedWorkspaceId(organizationId: string | null): string | undefined;
}

/**
 * One set for the whole module, undefined until the setter has run.
 */
let adapters: ExternalStoreAdapters | undefined;

/**
 * A later call replaces the whole set; nothing is merged.
 */
export function setExternalStoreAdapters(next: ExternalStoreAdapters): void {
  adapters = next;
}

/**
 * Looks the variable up on each call. Callers must cope with undefined.
 */
export const externalStores = (): ExternalStoreAdapters | undefined => adapters;
