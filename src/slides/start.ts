import { Presentation } from "lucide-react";
import { createElement } from "react";
import { SLIDE } from "#protocol/api/slide.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";

const load = () => import("./host/slideEditorHost.tsx");
const SlideEditorHost = late(async () => ({ default: (await load()).SlideEditorHost }));

const untitled = () => i18n.t("context:label.untitledPpt");

/** Called once, when the window starts. Nothing else of the slides loads before a deck is opened. */
export function start(): void {
  contextRegistry.register({
    type: "kivslide",
    appId: "kivslide",
    displayLabel: "Slides",
    displayEmoji: "📽️",
    backendAliases: ["slide", "presentation"],
    persistOnly: true,
    keepAlive: true,
    keepAliveSuspendMode: "visibility",
    prefetch: load,
    renderPane: ({ id }, { isPaneActive }) =>
      createElement(SlideEditorHost, { key: id, projectId: id, isPaneActive }),
    getTabLabel: ({ title }) => title || untitled(),
    getTabIcon: () => createElement(Presentation),
    appMeta: { idField: "current_slide_id", titleField: "current_slide_title" },
    attachToChat: {
      refType: "slide",
      buildRef: ({ id, title }) => (id ? { resourceId: id, label: title || untitled() } : undefined),
    },
    // no menu offers it before a deck can be edited: that takes a `quickAction`
    async create({ spaceId }, title = "") {
      const organization_id = accounts().organizationId();
      if (!organization_id) return undefined;
      const body = { organization_id, space_id: spaceId, name: title.trim() || untitled() };
      const { id, name } = await apiService.call(SLIDE.CREATE, { body });
      return { id, title: name };
    },
  });
}
