import { create } from "zustand";
import { raised, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { withConversation } from "./store/changes.ts";
import { eventActions } from "./store/events.ts";
import { forgetLoads, loadingActions, markRead } from "./store/loading.ts";
import { EMPTY, type IMState } from "./store/state.ts";

export { isConversationVisibleForRead } from "./store/events.ts";
export type { IMConnectionStatus, IMState, UnreadInfo } from "./store/state.ts";

/** The conversations between people and agents, kept current by the realtime connection. */
export const useIMStore = create<IMState>()((set, get) => ({
  ...EMPTY,
  ...loadingActions({ get, set }),
  ...eventActions({ get, set }),

  openIM: () => set({ isIMActive: true }),
  closeIM: () => set({ isIMActive: false }),
  setConnectionStatus: (connectionStatus, reason) =>
    set((state) => changeOnly(state, { connectionStatus, connectionReason: reason ?? null })),

  setCurrentConversation(conversationId) {
    set({ currentConversationId: conversationId, scrollToMessageId: null });
    if (!conversationId) return;
    set({ imSidebarView: "inbox" });
    markRead({ get, set }, conversationId);
  },

  navigateToMessage(conversationId, messageId) {
    get().setCurrentConversation(conversationId);
    set({ scrollToMessageId: messageId });
    void get().loadMessages(conversationId, messageId, { force: true });
  },

  updateConversation: (conversationId, changes) =>
    set((state) => ({ conversations: withConversation(state, conversationId, changes) })),

  removeConversation: (conversationId) =>
    set((state) => ({
      conversations: state.conversations.filter(({ id }) => id !== conversationId),
      messages: without(state.messages, conversationId),
      pinnedMessages: without(state.pinnedMessages, conversationId),
      unreadCounts: without(state.unreadCounts, conversationId),
      readPositions: without(state.readPositions, conversationId),
      ...(state.currentConversationId === conversationId && { currentConversationId: null }),
    })),

  bumpHandoffVersion: (handoffId) =>
    set((state) => ({ handoffVersions: raised(state.handoffVersions, handoffId) })),
  bumpSessionShareListVersion: (conversationId) =>
    set((state) => ({ sessionShareListVersions: raised(state.sessionShareListVersions, conversationId) })),
  bumpSessionShareDetailVersion: (shareId) =>
    set((state) => ({ sessionShareDetailVersions: raised(state.sessionShareDetailVersions, shareId) })),

  resetIMState() {
    forgetLoads();
    set(EMPTY);
  },
}));

registerResetAction("im", "reset", () => useIMStore.getState().resetIMState());
registerResetAction("im", "organizationLost", (organizationId) => {
  const { conversations, removeConversation } = useIMStore.getState();
  for (const { id, organization_id } of conversations)
    if (organization_id === organizationId) removeConversation(id);
});
registerResetAction("im", "reconnected", async (organizationId) => {
  await useIMStore.getState().loadConversations(organizationId);
  const { loadError } = useIMStore.getState();
  if (loadError) throw new Error(loadError);
});
