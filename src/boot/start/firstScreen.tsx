import { QueryClientProvider } from "@tanstack/react-query";
import { StrictMode } from "react";
import type { Root } from "react-dom/client";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { followDiagnosticsMenu } from "./diagnosticsMenu.ts";
import { mountOverlay } from "./overlayFrame.ts";
import { bootLog, guardedInit, mainLog, timedLoad } from "./steps.ts";

/**
 * Loads what the first screen needs and puts the application in the place of the boot screen. Every
 * window needs all of it: when it fails to load, the boot ends.
 */
export async function startFirstScreen(root: Root, deviceIdentity: Promise<unknown>): Promise<void> {
  mainLog.debug("开始加载首屏模块");
  const application = await timedLoad("application", () => import("./application.ts"));
  const { app, errors, ground, i18n } = application;

  exposeGlobals({
    ...(isTranslator(i18n.default) && { i18n: i18n.default }),
    __useUIStore: application.useUIStore,
    __norvaneNotify: application.notify,
    __COLOR_SCHEMES: application.COLOR_SCHEMES,
  });
  dropPrebootAccent();
  i18n.default.on("languageChanged", () => (document.title = i18n.default.t("common:boot.title")));
  // while the host looks for the session
  void warmUp("SignedInFrame", app.warmUpLikelyFrame);

  errors.initErrorReporter();
  startCrashReporting();
  followDiagnosticsMenu();
  guardedInit(ground.startGround, "Ground");

  await deviceIdentity;
  await ground.whenAccountKnown();
  await warmUp("SignedInFrame", app.warmUpFrame);
  // the rooms have said by now what draws their tabs
  if (app.isSignedIn()) warmUpPanes();

  mainLog.debug("开始渲染应用");
  const App = app.default;
  root.render(
    <StrictMode>
      <QueryClientProvider client={application.queryClient}>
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

/** Gives values to the developer's console. */
function exposeGlobals(values: Record<string, unknown>): void {
  Object.assign(window, values);
}

/** Takes away the first colour: from here on all follow `data-color-scheme`, which the preferences change. */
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
  if (!buildEnvironment.BUILD_ERROR_REPORTING_KEY) return;
  import("#src/services/crashReport.ts")
    .then(({ startCrashReporting }) => startCrashReporting())
    .catch((error) => bootLog.warn("crash reporting is off:", error));
}
