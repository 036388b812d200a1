import { House } from "lucide-react";
import { createElement } from "react";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { appHomeLook } from "./appHomes.tsx";
import { HOME, HOME_TYPE } from "./homeTabs.ts";

const load = () => import("./desktopHomePane.tsx");
const DesktopHomePane = late(async () => ({ default: (await load()).DesktopHomePane }));

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  contextRegistry.register({
    type: HOME_TYPE,
    appId: HOME_TYPE,
    persistOnly: true,
    keepAlive: true,
    prefetch: load,
    renderPane: (tab, context) => createElement(DesktopHomePane, { appId: tab.id, context }),
    getTabLabel: ({ id }) =>
      id === HOME ? i18n.t("context:tab.home", "起始页") : i18n.t(appHomeLook(id).label),
    isBlank: ({ id }) => id === HOME,
    getTabIcon: ({ id }) => createElement(id === HOME ? House : appHomeLook(id).icon),
  });
}
