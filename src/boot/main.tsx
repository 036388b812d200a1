import { createRoot, type Root } from "react-dom/client";
import { installConsoleFilter } from "#src/services/log.ts";
import { initDeviceIdentity, whenDeviceIdentityReady } from "#src/services/deviceIdentity.ts";
import { withTimeout } from "#src/services/flow.ts";
import { takeWindowNumber } from "#src/services/windowNumber.ts";
import { isDetachedIMWindow } from "#src/im/detachedWindow.ts";
import "#src/ui/styles.css";
import { FailedStart } from "./start/failedStart.tsx";
import { startFirstScreen } from "./start/firstScreen.tsx";
import { bootLog } from "./start/steps.ts";
import { guardStoreVersion } from "./start/storeVersionGuard.ts";
import { applyStoredTheme } from "./start/storedTheme.ts";

declare global {
  interface Window {
    /** The one root of a page, so that a later render never meets a second one in the same element. */
    __norvaneRoot?: Root;
  }
}

/** The first requests should name this installation, but no window waits longer than this for it. */
const DEVICE_IDENTITY_WAIT_MS = 2_000;

// Only what must come before everything else is loaded by now: the rest of the boot loads in startFirstScreen.
guardStoreVersion();
initDeviceIdentity();
installConsoleFilter();

const element = document.getElementById("root");
if (!element) throw new Error("Root element not found");
applyStoredTheme();

// the boot screen of index.html stands until this root draws for the first time
const root = (window.__norvaneRoot ??= createRoot(element, { onUncaughtError: failLate }));

const deviceIdentity = withTimeout(whenDeviceIdentityReady(), DEVICE_IDENTITY_WAIT_MS, undefined).catch(
  () => undefined,
);
// where nobody begins a task, no number is needed: the next window would miss the first one's words
(isDetachedIMWindow() ? Promise.resolve() : takeWindowNumber())
  .then(() => startFirstScreen(root, deviceIdentity))
  .catch(showFailure);

/** Tells of a failing component that no boundary holds: it takes the whole page with it. */
function failLate(error: unknown): void {
  // reaches the error reporter like every other uncaught error
  window.reportError(error);
  showFailure(error);
}

function showFailure(error: unknown): void {
  bootLog.error("Fatal:", error);
  root.render(<FailedStart />);
}
