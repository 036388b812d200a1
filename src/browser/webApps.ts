import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { canShowWebPages, openWebTab } from "#src/opening/webTabs.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { webTabHandler } from "./registerWebTabs.ts";

/** An app that is a web page, as its maker describes it. */
export interface WebAppManifest {
  id: string;
  name: string;
  embedded_web: {
    baseUrl: string;
    /** "isolated" apps have sign-ins of their own. */
    sessionMode?: "shared" | "isolated";
  };
  /** Under which name agents hear where the person is in it. */
  context_url_field?: string;
}

const apps = new Map<string, WebAppManifest>();

export const webApps = (): readonly WebAppManifest[] => [...apps.values()];

const createEmbeddedWebAppHandler = (app: WebAppManifest) => ({
  ...webTabHandler(app.id, { isApp: true }),
  displayLabel: app.name,
  displayEmoji: "🌐",
  appMeta: {
    idField: "",
    metaDeps: ["url"],
    resolve: ({ meta }: { meta?: Readonly<Record<string, unknown>> }) => ({
      [app.context_url_field ?? `current_${app.id}_url`]: text(meta?.["url"]) ?? app.embedded_web.baseUrl,
    }),
  },
});

/** From now on its tabs open. */
export function registerWebApp(app: WebAppManifest): void {
  apps.set(app.id, app);
  contextRegistry.register(createEmbeddedWebAppHandler(app));
}

interface WebAppOptions {
  /** A place in the app, such as "#/editor/7". */
  path?: string | undefined;
  silent?: boolean;
}

/**
 * Opens an app as a tab. With a place in it, a tab that is there already goes to that place. Answers the tab's id; nothing
 * where it can't be shown.
 */
export async function openEmbeddedWebApp(
  scopeKey: string,
  appId: string,
  { path, silent = false }: WebAppOptions = {},
): Promise<string | null> {
  const app = apps.get(appId);
  if (!app) return null;
  const { baseUrl, sessionMode } = app.embedded_web;
  const place = path?.startsWith("#") ? path : "";
  const url = place ? baseUrl.replace(/\/+$/, "") + place : baseUrl;
  if (!canShowWebPages()) {
    const opened = await norvane()?.openExternal?.(url);
    if (!opened?.success) toast.error(i18n.t("context:error.createWebTabFailed", "创建网页标签失败"));
    return null;
  }
  const open = place ? Object.values(tabScope(scopeKey).items).find(({ type }) => type === appId) : undefined;
  // a page that nobody looks at may have ended: its tab then begins there
  if (open) await norvane()?.browserView?.act?.(open.id, { kind: "navigate", url });
  const id = open?.id ?? crypto.randomUUID();
  openTab(scopeKey, {
    type: appId,
    id,
    title: open?.title ?? app.name,
    meta: { url, ...(sessionMode === "isolated" && { session: appId }) },
    silent,
  });
  return id;
}

/** What agents call the browser itself. */
const BROWSER_APP = "browser";

/** Any app that can be opened by its id, and the browser. Answers the tab's key. */
export async function openApp(scopeKey: string, appId: string, silent: boolean): Promise<string | null> {
  if (appId === BROWSER_APP || appId === "kivweb")
    return canShowWebPages()
      ? contextRegistry.buildTabKey("kivweb", openWebTab(scopeKey, "", { silent }))
      : null;
  const id = await openEmbeddedWebApp(scopeKey, appId, { silent });
  return id && contextRegistry.buildTabKey(appId, id);
}
