/*
 * Tells the registry of context tabs how a web page tab behaves: what it renders, how it is
 * labelled, what goes when it closes, and what a chat receives when it is attached. Label,
 * blankness and chat reference all rest on the address in the tab's meta, which urlOf reads. One
 * dynamic import serves as both the prefetch and the loader of the pane.
 */
import { Globe } from "lucide-react";
import { createElement } from "react";
import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { canShowWebPages } from "#src/opening/webTabs.ts";
import i18n from "#src/services/i18n.ts";
import { shownAddress } from "#src/services/shownAddress.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { useBrowserPreferences } from "../browserPreferences.ts";
import { SiteIcon } from "./siteIcon.tsx";
import { useSiteIconsStore } from "./useSiteIcons.ts";

const load = () => import("./webPane.tsx");
const WebPane = late(load);

const urlOf = ({ meta }: ContextTabItem) => text(meta?.["url"]);

export function registerWebTabs(): void {
  contextRegistry.register({
    type: "kivweb",
    appId: "kivweb",
    displayEmoji: "🌐",
    persistOnly: true,
    transientMeta: ["isBegun"],
    keepAlive: true,
    prefetch: load,
    renderPane: (tab, context) => createElement(WebPane, { tab, context }),
    getTabLabel: (tab) =>
      tab.title || shownAddress(urlOf(tab) ?? "") || i18n.t("context:label.newTab", "新标签"),
    getTabIcon: ({ id }) => createElement(SiteIcon, { id }),
    isBlank: (tab) => !urlOf(tab),
    // setState merges, so the other tabs keep their icons, and an undefined entry reads the same
    // as none.
    onAfterClose({ id }) {
      void norvane()?.browserView?.close?.(id);
      useSiteIconsStore.setState({ [id]: undefined });
    },
    attachToChat: {
      refType: "webpage",
      buildRef(tab) {
        const url = urlOf(tab);
        return url
          ? { resourceId: url, label: tab.title || shownAddress(url), meta: { title: tab.title } }
          : undefined;
      },
    },
    appMeta: { idField: "", resolve: (tab) => ({ current_web_url: urlOf(tab) ?? null }) },
    ...(canShowWebPages() && {
      // Present only if web pages can be shown at the time of registration; the type itself is
      // registered either way. The empty title marks the tab as fresh for WebPane, which then
      // focuses the address field even when a home page loads.
      create: async () => ({
        id: crypto.randomUUID(),
        title: "",
        meta: { url: useBrowserPreferences.getState().homepageUrl },
      }),
      quickAction: {
        icon: createElement(Globe, { size: 16 }),
        labelKey: "context:home.quickActions.newWebPage",
        shortLabelKey: "context:appName.kivweb",
        keys: "Mod+T",
      },
    }),
  });
}
