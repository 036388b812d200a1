/*
 * Hooks automations into the rest of the window: a page, a card for agents, local rows, commands,
 * a notification target and a tool card. Most views are given as dynamic imports, so their code
 * stays out of this module. Change events from the gateway meet in one short timer that ends in a
 * single refresh, while a reconnection refreshes without that wait.
 */
import { Timer } from "lucide-react";
import { AGENT_EVENT } from "#protocol/api/agent.ts";
import { TRACKER_EVENT } from "#protocol/api/tracker.ts";
import { text } from "#src/bridge/values.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { registerAutomationCommands } from "#src/shell/automationCommands.ts";
import { registerLocalItems } from "#src/shell/localItems.ts";
import { registerTaskPage } from "#src/shell/taskPages.ts";
import { registerAgentCard } from "#src/spaces/agentCards.ts";
import { late } from "#src/ui/late.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { automationInWords } from "./model/automationInWords.ts";
import { refreshAutomations } from "./trackers.ts";
import { AUTOMATIONS_PAGE, createAutomation, openAutomations } from "./model/useTrackerStore.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerTaskPage({
    id: AUTOMATIONS_PAGE,
    order: 30,
    icon: Timer,
    label: "sidebar:primaryNav.automation",
    Page: preloadable(() => import("./page/automationsPage.tsx")),
    showStart: () => openAutomations(),
  });
  registerAgentCard({
    id: "automations",
    column: "main",
    order: 30,
    Card: preloadable(() => import("./elsewhere/agentAutomationsCard.tsx")),
  });
  registerLocalItems({
    id: "automations",
    Rows: late(async () => ({
      default: (await import("./elsewhere/localAutomationRows.tsx")).AutomationRows,
    })),
  });
  registerAutomationCommands({
    create: ({ name, preset, atTime }) =>
      createAutomation({ source: "command_palette", name, preset, atTime }),
    // The arrow drops whatever the caller passes, so this opens no particular automation, whereas
    // open hands its arguments on.
    list: () => openAutomations(),
    open: openAutomations,
  });
  // A session id wins and leads into the chat of the run. Without one the automations open, at the
  // one named in the metadata, or with null if that names none.
  registerNotificationTarget("tracker_run", ({ organizationId }, { metadata = {} }) => {
    const sessionId = text(metadata["session_id"]);
    const trackerId = text(metadata["tracker_id"]);
    if (sessionId) void enterChatSession(null, sessionId, { organizationId, verifySessionExists: true });
    else openAutomations(trackerId ?? null);
  });
  registerToolCards({
    create_automation: {
      icon: Timer,
      labelKey: "kivtracker:tool.create",
      doing: "kivtracker:tool.creating",
      done: "kivtracker:tool.created",
      compactSummary: ({ name }) => text(name),
      outlastsRewind: true,
      inWords: automationInWords,
      View: late(async () => ({
        default: (await import("./elsewhere/createdAutomation.tsx")).CreatedAutomation,
      })),
    },
  });
  getGateway().on(TRACKER_EVENT.CHANGED, refreshSoon);
  // with other rules, what the person has confirmed counts no longer
  getGateway().on(AGENT_EVENT.CHANGED, refreshSoon);
  registerResetAction("automations", "reconnected", () => refreshAutomations());
}

const GATHERED_MS = 200;
/**
 * Shared by both subscriptions; undefined means that no refresh is waiting.
 */
let refreshing: ReturnType<typeof setTimeout> | undefined;

/** Reads the automations once for all that happens now: many may be due at the same minute. */
function refreshSoon(): void {
  // Only the first event starts the timer, and later ones neither restart nor extend it: events at
  // 0, 50 and 150 ms give one refresh at 200 ms, and one at 250 ms starts the next wait. The
  // callback must clear the variable, or no later event would ever refresh again.
  refreshing ??= setTimeout(() => {
    refreshing = undefined;
    void refreshAutomations();
  }, GATHERED_MS);
}
