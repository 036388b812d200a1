/*
 * Takes a window from the boot screen to the running application. The modules load side by side,
 * then the steps run in order: globals and colours, layout warm-up, error reporting, adapter and
 * app shell, device identity, background modules, and at last the render. What the first screen
 * can do without, such as pane prefetching and crash reporting, starts without being awaited and
 * only logs its failures. A rejected module load passes through to the caller, which shows the
 * failed start.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { StrictMode } from "react";
import type { Root } from "react-dom/client";
import { norvane } from "#src/bridge/host.ts";
import { startBackgroundModules } from "./backgroundModules.ts";
import { mountOverlay } from "./overlayFrame.ts";
import { guardedInit, timedLoad } from "./steps.ts";

/**
 * Loads what the first screen needs and puts the application in the place of the boot screen. Each of these
 * modules is needed by every window: one that fails to load ends the boot.
 */
export async function startFirstScreen(root: Root, deviceIdentity: Promise<unknown>): Promise<void> {
  console.debug("[Main] 开始加载首屏模块");
  // The names on the left match the imports by position alone, so a module has to be added or
  // removed at the same place in both lists. The first rejection rejects the whole.
  const [i18n, ui, colors, query, notify, errors, apiAdapter, appShell, app] = await Promise.all([
    timedLoad("i18n", () => import("#src/services/i18n.ts")),
    timedLoad("useUIStore", () => import("#src/shell/useUIStore.ts")),
    timedLoad("color-schemes", () => import("#src/ui/colorSchemes.ts")),
    timedLoad("query-client", () => import("#src/services/queryClient.ts")),
    timedLoad("notify", () => import("#src/services/notify.ts")),
    timedLoad("errorReporter", () => import("#src/services/errorReporter.ts")),
    timedLoad("api-adapter-instance", () => import("#src/services/apiAdapter.ts")),
    timedLoad("app-shell-init", () => import("./appShellInit.ts")),
    timedLoad("App", () => import("#src/shell/App.tsx")),
  ]);

  exposeGlobals({
    ...(isTranslator(i18n.default) && { i18n: i18n.default }),
    __useUIStore: ui.useUIStore,
    __norvaneNotify: notify.notify,
    __COLOR_SCHEMES: colors.COLOR_SCHEMES,
  });
  dropPrebootAccent();
  // Awaited, so that the layout is ready by the first render; the panes after it are warmed up in
  // parallel and hold nothing up.
  await warmUpLayout(app.warmUpLayout);
  warmUpPanes();

  // Comes before the adapter and the app shell start, so that the reporter is set up by the time
  // they run.
  errors.initErrorReporter();
  startCrashReporting();
  followDiagnosticsMenu();
  guardedInit(apiAdapter.initializeDesktopApiAdapter, "DesktopApiAdapter");
  guardedInit(appShell.initAppShellForDesktop, "AppShell");

  // Begun by the caller, who limits the wait and turns a failure into undefined; here it only has
  // to settle before background modules and components send their first requests.
  await deviceIdentity;
  await startBackgroundModules();

  console.debug("[Main] 开始渲染应用");
  const App = app.default;
  root.render(
    <StrictMode>
      <QueryClientProvider client={query.queryClient}>
        <App />
      </QueryClientProvider>
    </StrictMode>,
  );
  console.debug("[Main] 应用已挂载");
  // The overlay waits for an idle moment, so that mounting it does not compete with the first
  // render.
  requestIdleCallback(mountOverlay);
}

/**
 * An unusable instance is only left out of the globals: the spread of false adds no key, and the
 * boot goes on.
 */
function isTranslator(instance: unknown): boolean {
  const isUsable = typeof (instance as { t?: unknown } | undefined)?.t === "function";
  if (!isUsable)
    console.error("[Bootstrap] i18n 实例异常，跳过 window 注入:", { type: typeof instance, value: instance });
  return isUsable;
}

/** For the developer's console. */
function exposeGlobals(values: Record<string, unknown>): void {
  Object.assign(window, values);
}

/** From here on the colours follow `data-color-scheme`, which the preferences change. */
function dropPrebootAccent(): void {
  // Inline properties on the root element win over ordinary stylesheet rules, so as long as these
  // three stay, a change of scheme would not show in them.
  for (const property of ["--primary", "--accent", "--ring"])
    document.documentElement.style.removeProperty(property);
}

async function warmUpLayout(warmUp: () => Promise<void>): Promise<void> {
  // A failure is swallowed because the warm-up only saves time: the application renders without
  // it.
  try {
    await timedLoad("AppLayout", warmUp);
  } catch (error) {
    console.warn("[Bootstrap] layout warm-up failed, rendering through the fallback path:", error);
  }
}

function warmUpPanes(): void {
  // Imported and run in the background; a failure costs only the head start, hence the debug
  // level.
  import("./prefetchPersistedTabPanes.ts")
    .then(({ prefetchChatRail, prefetchPersistedTabPanes }) => {
      prefetchChatRail();
      prefetchPersistedTabPanes();
    })
    .catch((error) => console.debug("[Bootstrap] 首屏第 2 层预热失败:", error));
}

function startCrashReporting(): void {
  import("#src/services/crashReport.ts")
    .then(({ startCrashReporting }) => startCrashReporting())
    .catch((error) => console.warn("[Bootstrap] crash reporting is off:", error));
}

/** The host's menu entries "export diagnostics" and "copy diagnostics". */
function followDiagnosticsMenu(): void {
  const diagnostics = norvane()?.diagnostics;
  // The diagnostics code is fetched when a menu entry is chosen, not at boot. A second choice gets
  // the same module from the cache.
  const load = () => import("#src/notifications/diagnostics.ts");
  try {
    diagnostics?.onTriggerExport?.(async () => (await load()).exportDiagnostics({ reason: "menu" }));
    diagnostics?.onTriggerCopy?.(async () => (await load()).copyDiagnosticsToClipboard({ reason: "menu" }));
  } catch {
    // a host without the menu
  }
}
