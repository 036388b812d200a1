import { QueryClientProvider } from "@tanstack/react-query";
import { StrictMode } from "react";
import type { Root } from "react-dom/client";
import { followDiagnosticsMenu } from "./diagnosticsMenu.ts";
import { mountOverlay } from "./overlayFrame.ts";
import { bootLog, guardedInit, mainLog, timedLoad } from "./steps.ts";

/**
 * Loads what the first screen needs and puts the application in the place of the boot screen. Each of these
 * modules is needed by every window: one that fails to load ends the boot.
 */
export async function startFirstScreen(root: Root, deviceIdentity: Promise<unknown>): Promise<void> {
  mainLog.debug("开始加载首屏模块");
  const [i18n, ui, colors, query, notify, errors, apiAdapter, ground, app] = await Promise.all([
    timedLoad("i18n", () => import("#src/services/i18n.ts")),
    timedLoad("useUIStore", () => import("#src/shell/useUIStore.ts")),
    timedLoad("color-schemes", () => import("#src/ui/colorSchemes.ts")),
    timedLoad("query-client", () => import("#src/services/queryClient.ts")),
    timedLoad("notify", () => import("#src/ui/notify.ts")),
    timedLoad("errorReporter", () => import("#src/services/errorReporter.ts")),
    timedLoad("api-adapter-instance", () => import("#src/services/apiAdapter.ts")),
    timedLoad("ground", () => import("./ground.ts")),
    timedLoad("App", () => import("#src/workbench/app.tsx")),
  ]);

  exposeGlobals({
    ...(isTranslator(i18n.default) && { i18n: i18n.default }),
    __useUIStore: ui.useUIStore,
    __norvaneNotify: notify.notify,
    __COLOR_SCHEMES: colors.COLOR_SCHEMES,
  });
  dropPrebootAccent();
  i18n.default.on("languageChanged", () => (document.title = i18n.default.t("common:boot.title")));
  await warmUp("AppLayout", app.warmUpLayout);
  warmUpPanes();

  errors.initErrorReporter();
  startCrashReporting();
  followDiagnosticsMenu();
  guardedInit(apiAdapter.initializeDesktopApiAdapter, "DesktopApiAdapter");
  guardedInit(ground.startGround, "Ground");

  await deviceIdentity;
  await ground.whenAccountKnown();
  await warmUp("SignedInFrame", app.warmUpFrame);

  mainLog.debug("开始渲染应用");
  const App = app.default;
  root.render(
    <StrictMode>
      <QueryClientProvider client={query.queryClient}>
        <App />
      </QueryClientProvider>
    </StrictMode>,
  );
  mainLog.debug("应用已挂载");
  requestIdleCallback(mountOverlay);
  requestIdleCallback(() => void i18n.loadAllTexts());
}

function isTranslator(instance: unknown): boolean {
  const isUsable = typeof (instance as { t?: unknown } | undefined)?.t === "function";
  if (!isUsable)
    bootLog.error("i18n 实例异常，跳过 window 注入:", { type: typeof instance, value: instance });
  return isUsable;
}

/** For the developer's console. */
function exposeGlobals(values: Record<string, unknown>): void {
  Object.assign(window, values);
}

/** From here on the colours follow `data-color-scheme`, which the preferences change. */
function dropPrebootAccent(): void {
  for (const property of ["--primary", "--accent", "--ring"])
    document.documentElement.style.removeProperty(property);
}

async function warmUp(name: string, load: () => Promise<void>): Promise<void> {
  try {
    await timedLoad(name, load);
  } catch (error) {
    bootLog.warn(`${name} warm-up failed, rendering through the fallback path:`, error);
  }
}

function warmUpPanes(): void {
  import("./prefetchPersistedTabPanes.ts")
    .then(({ prefetchPersistedTabPanes }) => prefetchPersistedTabPanes())
    .catch((error) => bootLog.debug("首屏第 2 层预热失败:", error));
}

function startCrashReporting(): void {
  import("#src/services/crashReport.ts")
    .then(({ startCrashReporting }) => startCrashReporting())
    .catch((error) => bootLog.warn("crash reporting is off:", error));
}
