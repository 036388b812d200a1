/*
 * Builds one store from four groups of actions that share its get and set, so an action of one
 * group can reach the state of the others. Each change of the store passes a subscriber that
 * copies unread totals and the open conversation into a smaller summary store. Three reset actions
 * empty it, clear away one organisation, or catch up after a reconnection.
 */
import { create } from "zustand";
import { without } from "#src/services/byId.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { conversationActions, forgetReports, reportReadingAgain, totalsOf } from "./store/conversations.ts";
import { forgetQuestions, messageActions } from "./store/messages.ts";
import { peopleActions } from "./store/people.ts";
import { forgetSending, sendingActions } from "./store/sending.ts";
import { EMPTY, type IMState } from "./store/state.ts";
import { useMessagesSummary } from "./summary.ts";

export { isOnScreen } from "./store/messages.ts";
export type { IMState, MessageToSend } from "./store/state.ts";

/** The conversations between people and their agents. What each action does stands in `store/state.ts`. */
export const useIMStore = create<IMState>()((set, get) => ({
  ...EMPTY,
  ...conversationActions({ get, set }),
  ...peopleActions({ get, set }),
  ...messageActions({ get, set }),
  ...sendingActions({ get, set }),

  resetIMState() {
    forgetReports();
    forgetQuestions();
    forgetSending();
    // Merges over the present state, so the actions stay and only the fields in EMPTY return to
    // their start.
    set(EMPTY);
  },
}));

useIMStore.subscribe((state, before) => {
  const { conversations, unlistedUnread, currentConversationId } = state;
  // Compared by identity: an action must replace these values, not change them in place, or the
  // summary keeps old totals.
  if (conversations !== before.conversations || unlistedUnread !== before.unlistedUnread)
    useMessagesSummary.setState({ unread: totalsOf(state) });
  if (currentConversationId !== before.currentConversationId)
    useMessagesSummary.setState({ currentConversationId });
});

registerResetAction("im", "reset", () => useIMStore.getState().resetIMState());
registerResetAction("im", "organizationLost", (organizationId) => {
  const { conversations, removeConversation } = useIMStore.getState();
  for (const { id, organization_id } of conversations)
    if (organization_id === organizationId) removeConversation(id);
  useIMStore.setState(({ unlistedUnread, olderConversations }) => ({
    unlistedUnread: without(unlistedUnread, organizationId),
    olderConversations: without(olderConversations, organizationId),
  }));
});
registerResetAction("im", "reconnected", async (organizationId) => {
  const { loadConversations, sendWaitingMessages } = useIMStore.getState();
  sendWaitingMessages();
  reportReadingAgain({ get: useIMStore.getState, set: useIMStore.setState });
  await loadConversations(organizationId);
  // Read afresh, since the state taken before the load can't show its outcome. Throwing makes this
  // action reject.
  const { loadError } = useIMStore.getState();
  if (loadError) throw new Error(loadError);
});
