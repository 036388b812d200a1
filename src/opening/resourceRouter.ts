import { RESOURCE_CARD, RESOURCE_TYPES } from "#protocol/api/resource.ts";
import { decoded } from "#protocol/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { openLocalFileInSpace } from "./localFiles.ts";
import { resourceAtAddress } from "./ownAddresses.ts";
import { openAsPreview } from "./previewPort.ts";
import { parseResourcePointer, type ResourcePointer } from "./resourcePointer.ts";
import { canShowWebPages, isWebAddress, openWebTab, withScheme } from "./webTabs.ts";
import { resolveSpaceTabScopeKey, resolveTabScopeSpaceId } from "./tabScopes.ts";

export interface ResourceOpenOptions {
  /** The conversation beside which the resource opens; without this, beside what the space shows. */
  tabScopeKey?: string | undefined;
  /**
   * Whether Ctrl or ⌘ was held: then the resource opens in the other place than usual, so a file in its own program,
   * and a web page in a tab.
   */
  modifierExternal?: boolean;
  /** Whether the tab only comes into its strip, and waits there. */
  registerOnly?: boolean;
  /** Whether the resource waits there also when the person had closed it. */
  isAskedFor?: boolean;
}

/** A refusal is an answer, never a rejection. */
export type ResourceOpenOutcome =
  | {
      outcome: "in_space_opened" | "opened_outside";
      /** The key of the tab; missing where the kind of resource chose its tab itself. */
      tabKey?: string;
    }
  | { outcome: "error"; errorMessage: string };

const log = createLogger("ResourceRouter");
const OUTSIDE = { outcome: "opened_outside" } as const;

/** Opens whatever a link can name, where it belongs. */
export const resourceRouter = {
  async open(
    spaceId: string | null,
    pointer: ResourcePointer,
    options: ResourceOpenOptions = {},
  ): Promise<ResourceOpenOutcome> {
    try {
      return await open(spaceId, pointer, options);
    } catch (error) {
      log.error(`"${pointer.type ?? pointer.scheme}" did not open:`, error);
      return refused(i18n.t("chat:resourceLink.openFailedHint", "请稍后重试"));
    }
  },
};

/**
 * What a click on a link does, wherever the link stands: a web page opens in the person's own browser, or with Ctrl or
 * ⌘ in a tab, a file of the web as a preview, a resource or local file as a tab. Says what went wrong; nothing when
 * there was no link.
 */
export async function openResourceUrlInSpace(
  href: string,
  tabScopeKey?: string | null,
  options: {
    executionSpaceId?: string | null;
    external?: boolean;
    silent?: boolean;
    suppressErrorToast?: boolean;
  } = {},
): Promise<ResourceOpenOutcome | null> {
  const link = withScheme(href.trim());
  if (!link) return null;
  if (!options.external && openAsPreview(link)) return { outcome: "in_space_opened" };
  const spaceId = options.executionSpaceId ?? (tabScopeKey ? resolveTabScopeSpaceId(tabScopeKey) : null);
  const outcome = await resourceRouter.open(spaceId, parseResourcePointer(link), {
    tabScopeKey: tabScopeKey ?? undefined,
    modifierExternal: options.external ?? false,
    registerOnly: options.silent ?? false,
  });
  if (outcome.outcome === "error" && !options.suppressErrorToast)
    toast({
      title: i18n.t("chat:resourceLink.openFailed", "无法打开链接"),
      description: outcome.errorMessage,
      variant: "destructive",
    });
  return outcome;
}

async function open(
  spaceId: string | null,
  pointer: ResourcePointer,
  options: ResourceOpenOptions,
): Promise<ResourceOpenOutcome> {
  const address = addressNamedBy(pointer);
  if (address) {
    const own = options.modifierExternal ? undefined : resourceAtAddress(address);
    const hasPlace = Boolean(options.tabScopeKey ?? spaceId);
    return own && hasPlace
      ? openResource(spaceId, { ...parseResourcePointer(address), ...own }, options)
      : openAddress(address, options);
  }
  const file = fileNamedBy(pointer);
  if (file) return openFile(spaceId, file, pointer, options);
  return openResource(spaceId, pointer, options);
}

/** Where a link leads out of Norvane. That of a tab with a web page names its address among its facts. */
export function addressNamedBy({ scheme, raw, meta }: ResourcePointer): string | undefined {
  if (["http", "https", "mailto"].includes(scheme)) return raw;
  return [meta?.["url"]].flat().find(Boolean);
}

/** People read the web in their own browser, and beside the conversation when they ask for that. */
async function openAddress(
  address: string,
  { tabScopeKey, modifierExternal, registerOnly = false }: ResourceOpenOptions,
): Promise<ResourceOpenOutcome> {
  const isForTab = (modifierExternal || registerOnly) && isWebAddress(address) && canShowWebPages();
  if (!isForTab || !tabScopeKey) return openInBrowser(address);
  openWebTab(tabScopeKey, address, { silent: registerOnly });
  return { outcome: "in_space_opened" };
}

async function openInBrowser(address: string): Promise<ResourceOpenOutcome> {
  const opened = await norvane()?.openExternal?.(address);
  return opened?.success
    ? OUTSIDE
    : refused(i18n.t("chat:resourceLink.noBrowser", "没有可以打开它的浏览器或邮件程序"));
}

interface NamedFile {
  path: string;
  line?: number;
  /** The last of several lines. */
  endLine?: number;
}

/** The file that a link names, as agents write them: "file:///work/a.ts", "src/a.ts:12" and "src/a.ts#L12". */
function fileNamedBy({ scheme, type, id, raw, meta }: ResourcePointer): NamedFile | undefined {
  if (type) return type === "file" && !isStoredFile(id) ? { path: id, ...lineOf(meta?.["line"]) } : undefined;
  // "c:\\work\\a.ts", "a.ts:12" and "Makefile:12" look like addresses, too
  const isAddress =
    !["file", "unknown"].includes(scheme) &&
    scheme.length > 1 &&
    !/^([\w.-]+\.\w+:\d|[A-Z]\w*:\d+(-\d+)?$)/.test(raw);
  if (isAddress) return undefined;
  const {
    path = raw,
    line,
    endLine,
  } = /^(?<path>.+?)(?::|#L)(?<line>\d+)(?:-L?(?<endLine>\d+)|:\d+)?$/.exec(raw)?.groups ?? {};
  return {
    path: scheme === "file" ? pathOfUrl(path) : decoded(path),
    ...lineOf(line),
    ...(endLine && { endLine: Number(endLine) }),
  };
}

/** What was uploaded has an id of the backend's making in place of a path. */
const isStoredFile = (id: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id);

const lineOf = (value: unknown) => (Number(value) > 0 ? { line: Number(value) } : {});

/** "file:///C:/work/a%20b.ts" names "C:/work/a b.ts". */
function pathOfUrl(address: string): string {
  const { host, pathname } = new URL(address);
  const path = decoded(pathname).replace(/^\/(?=[a-z]:)/i, "");
  return host ? `//${host}${path}` : path;
}

async function openFile(
  spaceId: string | null,
  { path, line, endLine }: NamedFile,
  { meta }: ResourcePointer,
  { tabScopeKey, modifierExternal, registerOnly, isAskedFor }: ResourceOpenOptions,
): Promise<ResourceOpenOutcome> {
  const title = meta?.["title"];
  const openPath = (named: string, part?: string) =>
    openLocalFileInSpace(spaceId, named, {
      outside: modifierExternal,
      silent: registerOnly,
      isAskedFor,
      tabScopeKey,
      line,
      endLine,
      part,
      title: typeof title === "string" ? title : undefined,
    });
  // "guide.md#install" names a part of a file, unless one is called so
  const { whole, part } = /^(?<whole>.+)#(?<part>[^/\\]*)$/.exec(path)?.groups ?? {};
  const named = await openPath(path);
  const result = named.ok || !whole ? named : await openPath(whole, part);
  if (!result.ok) return refused(result.message);
  return result.in === "tab" ? inTab(result.tabKey) : OUTSIDE;
}

async function openResource(
  spaceId: string | null,
  { type, id, hint, meta }: ResourcePointer,
  { tabScopeKey, registerOnly = false, isAskedFor }: ResourceOpenOptions,
): Promise<ResourceOpenOutcome> {
  const handler =
    (hint && contextRegistry.getHandlerByAppId(hint)) ||
    (type && contextRegistry.getHandler(contextRegistry.normalizeBackendType(type)));
  if (!handler) return refused(i18n.t("chat:resourceLink.unknownKind", "Norvane 打不开这种链接"));
  const scopeKey = tabScopeKey ?? (spaceId && resolveSpaceTabScopeKey(spaceId));
  if (!scopeKey)
    return refused(i18n.t("chat:resourceLink.noSpace", "当前无工作空间上下文，无法在工作空间内打开"));

  const { title: linked, ...facts } = meta ?? {};
  const tabKey = contextRegistry.buildTabKey(handler.type, id);
  // a link keeps the name of its day, and an open tab has followed since
  const known = nameOfOpenTab(tabKey);
  const title = known ?? linked;
  // whoever has looked elsewhere since is led there again
  const led = facts["recordId"] || facts["viewId"] ? { opened_at: String(Date.now()) } : {};
  const tab = {
    type: handler.type,
    id,
    ...(typeof title === "string" && { title }),
    meta: { ...led, ...facts, ...(spaceId && { spaceId }) },
  };
  const item = { ...tab, tabKey };
  const isOpened =
    !registerOnly && (await contextRegistry.dispatchSelect(item, { spaceId, tabScopeKey: scopeKey }));
  if (isOpened) return inTab();
  openTab(scopeKey, { ...tab, silent: registerOnly, ...(isAskedFor && { isAskedFor }) });
  if (registerOnly && !known) await learnName(handler.type, id);
  return inTab(tabKey);
}

function nameOfOpenTab(tabKey: string): string | undefined {
  const scopes = Object.values(useSpaceContextTabsStore.getState().scopes);
  return scopes.flatMap(({ items }) => items[tabKey]?.title || [])[0];
}

/** Learns how a resource is called. What shows tells its tab; behind the others nothing would. */
async function learnName(type: string, id: string): Promise<void> {
  // files of this computer and those of messages are called as their links say
  if (type === "file" || !RESOURCE_TYPES.some((known) => known === type)) return;
  try {
    const { name } = await apiService.call(RESOURCE_CARD, { query: { card_type: type, resource_id: id } });
    useSpaceContextTabsStore.getState().syncOpenResourceTabTitle({ type, id, title: name });
  } catch (error) {
    log.warn(`"${type}" has no name yet:`, error);
  }
}

const inTab = (tabKey?: string): ResourceOpenOutcome => ({
  outcome: "in_space_opened",
  ...(tabKey && { tabKey }),
});

const refused = (errorMessage: string): ResourceOpenOutcome => ({ outcome: "error", errorMessage });
