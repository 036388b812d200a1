/*
 * Connects the sessions to the rest of the window at startup. It first hands functions, pages and
 * search sources to registries, then starts the followers, and last brings back words left in
 * closed windows. Panels, pages and rows are given as import functions, so their code is loaded
 * apart from this module. From then on, changes in the space store drive which session is selected
 * and which lists are loaded.
 */
import { Archive, Import } from "lucide-react";
import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { returnLeftWords } from "#src/chat/runtime/composerState.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { IMPORT_PAGE } from "./constants.ts";
import { followEmptyTasks } from "./emptyTasks.ts";
import { enterChatSession, reconcileSpaceSessionSelection } from "./enterSession.ts";
import { followServer } from "./followServer.ts";
import { followReading } from "./markSessionRead.ts";
import { fetchLatestMessages } from "./messageLoading.ts";
import { followWaiting } from "./runNotices.ts";
import { selectSession, startDraftSessionForSpace } from "./sessionCore.ts";
import { loadAllSessions, loadSessions } from "./sessionLists.ts";
import { listUnsentTasks } from "./unsentWords.ts";
import { createLogger } from "#src/services/log.ts";
import { registerLocalItems } from "#src/shell/localItems.ts";
import { registerSearchSource } from "#src/shell/searchSources.ts";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { registerTaskPage } from "#src/shell/taskPages.ts";
import { late } from "#src/ui/late.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";

const log = createLogger("Chat");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerChatActions({
    loadSessions,
    selectSession,
    enterSession: enterChatSession,
    startDraftSessionForSpace,
  });
  setSessionMessageSource(fetchLatestMessages);
  registerSettingsSections({
    group: "account",
    category: "profile",
    section: "archivedSessions",
    titleKey: "space:tabs.archived",
    icon: Archive,
    Panel: preloadable(() => import("./archivedSessions.tsx")),
  });
  registerTaskPage({
    id: IMPORT_PAGE,
    order: 60,
    icon: Import,
    label: "sidebar:primaryNav.importData",
    Page: preloadable(() => import("./imports/importPage.tsx")),
    Hint: late(() => import("./imports/importHint.tsx")),
  });
  registerSettingsSections({
    group: "account",
    category: "profile",
    section: "dataImport",
    titleKey: "settings:sections.dataImport",
    icon: Import,
    Panel: preloadable(() => import("./imports/dataImportPanel.tsx")),
  });
  registerLocalItems({
    id: "external-history",
    Rows: late(() => import("./imports/externalHistoryRow.tsx")),
  });
  registerSearchSource({
    id: "external-history",
    label: "sidebar:primaryNav.externalHistory",
    // The search code is imported with the first search; later searches get the same module from
    // the cache.
    find: async (words) => (await import("./imports/findArchives.ts")).findArchives(words),
  });
  // The notification names no space, hence the null; its organisation goes along instead, and the
  // session's existence is to be checked before it is entered.
  registerNotificationTarget(
    "chat-session",
    ({ id, organizationId }) =>
      void enterChatSession(null, id, { organizationId, verifySessionExists: true }),
  );
  followServer();
  followSpaces();
  followReading();
  followWaiting();
  followEmptyTasks();
  // Not awaited, so a slow or failing return doesn't hold up the start; a failure only leaves a
  // line in the log.
  returnLeftWords().catch((error) => log.warn("words of closed windows wait for the next start", error));
}

/** Each space comes with its own session, each organisation with its lists. */
function followSpaces(): void {
  // The listener runs at every change of the store, also for unrelated fields, so each part
  // compares with the state before and acts only on a real difference.
  useSpaceStore.subscribe(({ selectedSpace, loadedOrganizationIds }, before) => {
    // Compares ids, not objects: a selected space that is merely replaced by a fresher copy loads
    // nothing, and neither does deselecting.
    if (selectedSpace && selectedSpace.id !== before.selectedSpace?.id) {
      reconcileSpaceSessionSelection(selectedSpace.id);
      void loadSessions(selectedSpace.id, selectedSpace.organization_id);
    }
    // Going from ["a"] to ["a", "b"] lists only "b". An organisation that leaves the array and
    // returns later is listed again.
    for (const organizationId of loadedOrganizationIds)
      if (!before.loadedOrganizationIds.includes(organizationId)) list(organizationId);
  });
  // A subscription reports only later changes, so what the store already holds has to be handled
  // here once.
  const { selectedSpace, loadedOrganizationIds } = useSpaceStore.getState();
  loadedOrganizationIds.forEach(list);
  if (selectedSpace) reconcileSpaceSessionSelection(selectedSpace.id);
}

/** Lists the sessions of an organisation. What fails for want of a connection is asked again when it is back. */
function list(organizationId: string): void {
  // The unsent tasks come only after the sessions have loaded, and receive that result. A failure
  // in either step ends in the same catch, so callers need not handle one.
  loadAllSessions(organizationId)
    .then(listUnsentTasks)
    .catch((error) => log.warn("the sessions could not be listed", error));
}
