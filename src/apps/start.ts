/*
 * Hooks nimlets, local apps and the app center into the shell at window start. It registers a web
 * panel, two tab types, a task page and a tool card, and then wires up what arrives later: page
 * script calls, change events and reconnects. The larger views and handlers are named only through
 * import functions, so registering them doesn't wait for their code. NimletPanel serves both the
 * web panel and the nimlets tab, while each local app gets its pane from the id of its tab.
 */
import { AppWindow, LayoutGrid, Puzzle } from "lucide-react";
import { createElement } from "react";
import { NIMLET_EVENT } from "#protocol/api/nimlet.ts";
import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { registerWebPanel } from "#src/browser/webPanels.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import { getGateway } from "#src/realtime/gateway.ts";
import i18n from "#src/services/i18n.ts";
import { CHILD_LEARNING_FEATURES_ENABLED } from "#src/services/featureFlags.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { registerTaskPage } from "#src/shell/taskPages.ts";
import { late } from "#src/ui/late.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { AppCenterHint, WhereAppsAre } from "./center/appCenterRow.tsx";
import { refreshNimlets } from "./nimlets/instances.ts";
import { nimletInWords } from "./nimlets/nimletInWords.ts";
import { LOCAL_APP, NIMLETS } from "./tabTypes.ts";

const LocalAppPane = late(() => import("./center/localAppPane.tsx"));
const CreatedNimletView = late(() => import("./nimlets/createdNimletView.tsx"));
const NimletPanel = preloadable(() => import("./nimlets/nimletPanel.tsx"));

const log = createLogger("Apps");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  // The panel's id is the same constant as the tab type below, so both names stay in step when it
  // changes.
  registerWebPanel({ id: NIMLETS, icon: Puzzle, label: "nimlets:title", Panel: NimletPanel });
  contextRegistry.register({
    type: NIMLETS,
    appId: NIMLETS,
    persistOnly: true,
    // what it has asked for comes while the person looks elsewhere
    keepAlive: true,
    keepAliveSuspendMode: "visibility",
    // The tab itself is ignored: what the panel shows depends on the space alone.
    renderPane: (_tab, { spaceId }) => createElement(NimletPanel, { spaceId }),
    getTabLabel: () => i18n.t("nimlets:title"),
    getTabIcon: () => createElement(Puzzle, { size: 16 }),
  });
  contextRegistry.register({
    type: LOCAL_APP,
    appId: LOCAL_APP,
    persistOnly: true,
    keepAlive: true,
    // The tab's id is the app's id, so whoever opens such a tab must give it that id.
    renderPane: ({ id }, { spaceId }) => createElement(LocalAppPane, { appId: id, spaceId }),
    getTabIcon: () => createElement(AppWindow, { size: 16 }),
  });
  registerTaskPage({
    id: "app-center",
    order: 50,
    icon: LayoutGrid,
    label: "settings:appCenter.title",
    Page: preloadable(() => import("./center/appCenterPage.tsx")),
    Hint: AppCenterHint,
    Where: WhereAppsAre,
  });
  registerToolCards({
    create_nimlet: {
      icon: Puzzle,
      labelKey: "nimlets:tool.create",
      doing: "nimlets:tool.creating",
      done: "nimlets:tool.created",
      compactSummary: ({ name }) => text(name),
      outlastsRewind: true,
      inWords: nimletInWords,
      View: CreatedNimletView,
    },
  });
  // With the flag off the module isn't even imported. A failed import is logged and the rest of
  // the window still starts.
  if (CHILD_LEARNING_FEATURES_ENABLED)
    void import("./learning/register.ts").then(
      ({ registerLearning }) => registerLearning(),
      (error) => log.error("the agent lab did not start:", error),
    );
  // Without the bridge, or with one that has no nimlets or onCall, the optional chain ends quietly
  // and nothing is registered. The answering code is imported on the first call.
  norvane()?.nimlets?.onCall?.(
    (call) => void import("./nimlets/pageScripts.ts").then(({ answerPageScript }) => answerPageScript(call)),
  );
  // A change event carries nothing that is used here: each one reloads the nimlets.
  getGateway().on(NIMLET_EVENT.CHANGED, () => void refreshNimlets());
  // The same refresh after a reconnect, so that the list doesn't rest on CHANGED events alone.
  registerResetAction("nimlets", "reconnected", () => refreshNimlets());
}
