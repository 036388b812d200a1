import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { fetchLatestMessages } from "./messageLoading.ts";
import { selectSession, startDraftSessionForSpace } from "./sessionCore.ts";
import { loadSessions } from "./sessionLists.ts";
import { useSessionReadStore } from "./useSessionReadStore.ts";

/** Once a window. */
export function start(): void {
  registerChatActions({ loadSessions, selectSession, startDraftSessionForSpace });
  setSessionMessageSource(fetchLatestMessages);
  followReader();
}

/** Everybody who uses this installation comes back to the sessions they have read. */
function followReader(): void {
  const { preserveForAccount, restoreForAccount } = useSessionReadStore.getState();
  let reader: string | null = null;
  const follow = () => {
    const userId = accounts().userId();
    if (userId === reader) return;
    if (reader) preserveForAccount(reader);
    if (userId) restoreForAccount(userId);
    reader = userId;
  };
  onOrganizationChange(follow);
  follow();
}
