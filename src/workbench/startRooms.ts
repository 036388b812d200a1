/*
 * Starts the rooms once the window has somebody signed in, at once or on the first change of the
 * auth store that says so. The workbench port is filled first, then the rooms start one after
 * another in the order of ROOMS, and following the places comes after them. The last step depends
 * on the window: a detached message window keeps to its messages, any other receives errands.
 */
import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { start as agents } from "#src/agents/start.ts";
import { start as apps } from "#src/apps/start.ts";
import { start as automations } from "#src/automations/start.ts";
import { start as browser } from "#src/browser/start.ts";
import { start as chatComposer } from "#src/chat/composer/start.ts";
import { start as chatRuntime } from "#src/chat/runtime/start.ts";
import { start as chatSessions } from "#src/chat/sessions/start.ts";
import { start as chatView } from "#src/chat/view/start.ts";
import { start as code } from "#src/code/start.ts";
import { start as connectors } from "#src/connectors/start.ts";
import { start as docs } from "#src/docs/start.ts";
import { start as files } from "#src/files/start.ts";
import { isDetachedIMWindow } from "#src/im/detachedWindow.ts";
import { openConversation } from "#src/im/openMessages.ts";
import { start as im } from "#src/im/start.ts";
import { start as notifications } from "#src/notifications/start.ts";
import { start as organization } from "#src/organization/start.ts";
import { start as projects } from "#src/projects/start.ts";
import { start as resources } from "#src/resources/start.ts";
import { start as skills } from "#src/skills/start.ts";
// lists the drafts of all editors for the storage settings
import "#src/services/draftsAggregatedExport.ts";
import { createLogger } from "#src/services/log.ts";
import { start as shell } from "#src/shell/start.ts";
import { fillWorkbenchPort } from "#src/shell/workbenchPort.ts";
import { start as sharing } from "#src/sharing/start.ts";
import { start as slides } from "#src/slides/start.ts";
import { start as spaces } from "#src/spaces/start.ts";
import { start as tables } from "#src/tables/views/start.ts";
import { start as terminals } from "#src/terminals/start.ts";
import { start as agentRequests } from "./agentRequests/start.ts";
import { start as agentsPage } from "./agents/start.ts";
import { start as drive } from "./drive/start.ts";
import { start as home } from "./home/start.ts";
import { keepToMessages } from "./messages/detached.ts";
import { start as messagesPage } from "./messages/start.ts";
import { start as projectsPage } from "./projects/start.ts";
import { receiveErrands } from "./otherWindow.ts";
import { followPlaces } from "./places.ts";
import { revealConversation, revealTabScope } from "./tasks/viewMode.ts";
import { followWaitingInTitle } from "./waitingTitle.ts";

/** The rooms in the order in which they start: each registers with those before it. */
const ROOMS = {
  shell,
  spaces,
  notifications,
  chatRuntime,
  sharing,
  files,
  tables,
  docs,
  slides,
  code,
  terminals,
  browser,
  automations,
  agents,
  chatSessions,
  chatView,
  chatComposer,
  skills,
  connectors,
  apps,
  im,
  resources,
  projects,
  organization,
  messagesPage,
  agentsPage,
  drive,
  projectsPage,
  home,
  agentRequests,
};

const log = createLogger("Rooms");

/** What works behind the screens starts before them, with the first person who signs in to the window. */
export function startRoomsOnceSignedIn(): void {
  // Meant for one call per window: a second call would start the rooms again or add a subscription
  // of its own.
  if (selectIsSignedIn(useAuthStore.getState())) return startRooms();
  const end = useAuthStore.subscribe((state) => {
    if (!selectIsSignedIn(state)) return;
    // Ends the subscription before the rooms start. If a room changed the auth store while
    // starting, the listener would otherwise run again and start them all twice. It also means
    // that a later sign-out and sign-in starts nothing anew.
    end();
    startRooms();
  });
}

/** A room that fails stops no other. */
function startRooms(): void {
  // Stands before the loop so that a room can already use these functions while it starts.
  fillWorkbenchPort({ revealTabScope, revealConversation, openMessages: openConversation });
  followWaitingInTitle();
  // Object.entries gives names like these in the order in which they are written, so moving a line
  // in ROOMS changes the start order.
  for (const [name, start] of Object.entries(ROOMS)) {
    try {
      // Nothing is awaited: the next room starts as soon as this call returns or throws.
      start();
    } catch (error) {
      // The name is the key in ROOMS, such as chatRuntime, which tells apart starts that all have
      // the same name in their own modules.
      log.error(`${name} did not start:`, error);
    }
  }
  followPlaces();
  if (isDetachedIMWindow()) keepToMessages();
  else receiveErrands();
}
