import { MonitorSmartphone } from "lucide-react";
import { createElement } from "react";
import i18n from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { registerLocalItems } from "#src/shell/localItems.ts";
import { late } from "#src/ui/late.ts";

const SitePane = late(async () => ({ default: (await import("./sitePane.tsx")).KivSitePaneHost }));
const SiteRows = late(async () => ({ default: (await import("./siteRows.tsx")).SiteRows }));

/** Web pages of several files, in tabs and among a workspace's things. */
export function registerSites(): void {
  contextRegistry.register({
    type: "kivsite",
    appId: "kivsite",
    displayEmoji: "🌐",
    persistOnly: true,
    keepAlive: true,
    renderPane: ({ id }, context) => createElement(SitePane, { key: id, siteId: id, context }),
    getTabLabel: ({ title }) => title || i18n.t("context:appName.kivsite", "站点"),
    getTabIcon: () => createElement(MonitorSmartphone),
    async create(place) {
      const made = await (await import("./createSite.ts")).createSite(place);
      if (made) void queryClient.invalidateQueries({ queryKey: ["sites"] });
      return made;
    },
    quickAction: {
      icon: createElement(MonitorSmartphone, { size: 16 }),
      labelKey: "context:site.new",
      shortLabelKey: "context:appName.kivsite",
    },
  });
  registerLocalItems({ id: "sites", Rows: SiteRows });
}
