/*
 * Wires the desktop window together at boot. It hands the lower layers two objects to call, bridge
 * for spaces and conversations for messaging, then starts the followers that react to gateway,
 * message, organisation and device changes, and last of all the accounts. The wait for the account
 * is kept in a module variable, which whenAccountKnown passes on to whoever decides on the first
 * screen. The two objects keep no state themselves: they forward to the host or read the stores at
 * the time of the call.
 */
import { followDeviceOwner } from "#src/accounts/deviceLife.ts";
import { startAccounts } from "#src/accounts/startAccounts.ts";
import { norvane } from "#src/bridge/host.ts";
import { useCrawlTabStore } from "#src/browser/useCrawlTabStore.ts";
import { followGateway } from "#src/chat/runtime/gatewayFollower.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { followMessages } from "#src/im/followMessages.ts";
import { useIMStore } from "#src/im/useIMStore.ts";
// a sign-out finds the copies of documents also when this window has opened none
import "#src/realtime/collabCopies.ts";
import { followInvitationNotices } from "#src/notifications/invitationNotices.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { type AppShellBridge, configureAppShell } from "#src/services/appShell.ts";
import { withTimeout } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { useCanvasLayoutStore } from "#src/shell/useCanvasLayoutStore.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceSplitStore } from "#src/shell/useSpaceSplitStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { type ConversationsPort, fillConversationsPort } from "#src/spaces/conversationsPort.ts";
import { initAppShellStores } from "#src/spaces/initAppShellStores.ts";
import { followLocalWorkspace } from "#src/spaces/localWorkspace.ts";
import { notifyWorkspacePathsForSpace } from "#src/spaces/workspacePaths.ts";
import { followCapabilityIdentity } from "./capabilityIdentity.ts";
import { followDevicePermissions } from "./devicePermissions.ts";
import { cleanUpDeletedSpace } from "./spaceDeletion.ts";

const log = createLogger("AppShellBridge");

/** Renewing an old sign-in may need a server that does not answer: the window then opens without knowing. */
const ACCOUNT_WAIT_MS = 3_000;
/**
 * Undefined until initAppShellForDesktop has run; whenAccountKnown called before that resolves at
 * once, without waiting for any account.
 */
let accountKnown: Promise<void> | undefined;

/** Ties the organisations and spaces to the host and to the rooms above them, once a window. */
export function initAppShellForDesktop(): void {
  // Both objects are handed over before any follower or store starts, so that whatever those set
  // off can already call through them.
  configureAppShell(bridge);
  fillConversationsPort(conversations);
  followGateway();
  followMessages();
  followOrganization();
  initAppShellStores();
  followCapabilityIdentity();
  followDevicePermissions();
  followInvitationNotices();
  followDeviceOwner();
  followLocalWorkspace();
  // Started last, when the organisation listeners are in place, so a change made while signing in
  // reaches them. After 3,000 ms the promise resolves anyway; that ends only the wait, not the
  // sign-in itself.
  accountKnown = withTimeout(startAccounts(), ACCOUNT_WAIT_MS, undefined);
}

/** Whether somebody is signed in decides what the first screen shows. */
export const whenAccountKnown = async (): Promise<void> => accountKnown;

/** A chat session belongs to its organisation: in another one it is not open any more. */
function followOrganization(): void {
  // Remembered because a notice does not prove a change: when "a" is reported again the open
  // session stays, while going from "a" to "b", or from "a" to none, closes it.
  let current = accounts().organizationId();
  onOrganizationChange(() => {
    const next = accounts().organizationId();
    if (next === current) return;
    current = next;
    useChatStore.setState({ currentSessionId: null });
  });
}

const bridge: AppShellBridge = {
  async setActiveSpace(spaceId, crawlspaceId, organizationId, workingDir = null) {
    try {
      // Without a host, or with one that lacks this call, the chain gives undefined and the next
      // step still runs. If the host rejects, the workspace paths are not announced for this
      // switch.
      await norvane()?.space?.setActive?.(spaceId, crawlspaceId, organizationId, workingDir);
      if (spaceId) await notifyWorkspacePathsForSpace(spaceId);
    } catch (error) {
      // The error ends here, so a caller awaiting setActiveSpace goes on even when the host
      // refused.
      log.warn("setActiveSpace 失败（跳过 hydrate，下次切换重试）:", error);
    }
  },
  closeAuxiliaryPanels: () => useUIStore.getState().closeMemo(),
  purgeInvalidSpaceDerivedState(spaceIds) {
    // The ids passed in are those that remain: each of the three stores gets the same set and is
    // to drop what belongs to other spaces. An incomplete list would therefore cost living spaces
    // their tabs, layouts and splits.
    const valid = new Set(spaceIds);
    for (const store of [useSpaceContextTabsStore, useCanvasLayoutStore, useSpaceSplitStore])
      store.getState().purgeStaleEntries(valid);
  },
  resolveCrawlspaceId: (spaceId) => useCrawlTabStore.getState().getSpaceCrawlspace(spaceId)?.id ?? null,
  // Not awaited, since the clean-up may stop to ask about unsaved work; the caller goes on at
  // once.
  onSpaceDeleted: (spaceId) => void cleanUpDeletedSpace(spaceId),
  async clearExternalArchivesForWorkspace({ organizationId, workspaceId, workingDir = null }) {
    try {
      const request = { organizationId, workspaceId, workingDir };
      const answer = await norvane()?.import?.deleteArchivesForWorkspace?.(request);
      // No host, no answer and a count of 0 all end here. With 3 deleted, the count is logged and
      // the index below is bumped.
      if (!answer?.deleted) return;
      log.info("已清本机外部导入档案", { ...request, deleted: answer.deleted });
      // Loaded only when something was deleted, which keeps this chat module out of the static
      // imports of the boot.
      const { useExternalArchiveIndexStore } =
        await import("#src/chat/sessions/useExternalArchiveIndexStore.ts");
      useExternalArchiveIndexStore.getState().bump();
    } catch (error) {
      log.warn("清本机外部导入档案失败（忽略）", error);
    }
  },
};

/**
 * Reads the store anew on each call. Keeping the state object instead would freeze the answers
 * below at the moment it was taken.
 */
const im = () => useIMStore.getState();

const conversations: ConversationsPort = {
  getConversations: () => im().conversations,
  getUnreadCounts: () => im().unreadCounts,
  isLoading: () => im().isLoadingConversations,
  getError: () => im().loadError,
  openIM: () => im().openIM(),
  closeIM: () => im().closeIM(),
  setCurrentConversation: (conversationId) => im().setCurrentConversation(conversationId),
  isIMActive: () => im().isIMActive,
  isContactsViewActive: () => im().imSidebarView === "contacts",
  getCurrentConversationId: () => im().currentConversationId,
};
