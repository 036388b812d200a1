import { createRoot } from "react-dom/client";
import { norvane } from "#src/bridge/host.ts";
import { installConsoleFilter } from "#src/services/log.ts";
import "#src/accounts/useLanguagePreferenceStore.ts";
import "#src/ui/styles.css";
import { Overlay } from "./overlay/overlay.tsx";
import { receive } from "./overlay/messages.ts";
import { followTheme } from "./overlay/region.ts";

// The page that lies over the main one and shows what may cover every pane.
installConsoleFilter();
followTheme();
createRoot(document.getElementById("root")!).render(<Overlay />);

const overlay = norvane()?.overlay;
overlay?.subscribePush?.(receive);
void overlay?.notifyReady?.();
