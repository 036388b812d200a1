import type { ReactNode } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import { type CloseFinding, findBreach, reportBreach, type ScopeSnapshot } from "./tabs/closeGuard.ts";
import { buildTabKey, parseTabKey } from "./tabs/tabKeys.ts";

export { parseTabKey };

/** An open tab. */
export interface ContextTabItem {
  /** The type and the id, joined by a colon. */
  tabKey: string;
  type: string;
  id: string;
  title?: string;
  meta?: Readonly<Record<string, unknown>>;
  /** The key under which the tab was opened, when it has got another one since. */
  originTabKey?: string;
}

/** Where a tab stands. */
export interface TabContext {
  spaceId: string | null;
  tabScopeKey: string;
}

export interface PaneContext extends TabContext {
  /** Whether the group of panes in which the tab stands is the one in use. */
  isGroupActive: boolean;
  isPaneActive: boolean;
  isVisible: boolean;
  /** To be called when the person presses or types in the pane, which makes it the active one. */
  onPaneInteraction?(): void;
}

/** What a room gives the workbench so that its resources can stand in tabs. */
export interface ContextTypeHandler {
  /** The first part of the tab keys it serves. */
  type: string;
  appId: string;
  /** The app's name where its own text ("context:appName" and the app id) is missing. */
  displayLabel?: string;
  displayEmoji?: string;
  /** The names by which the backend calls resources of this type. */
  backendAliases?: readonly string[];
  /** Whether no other source could bring these tabs back, so that none may take them away. */
  persistOnly?: boolean;
  /** Fields of `meta` that serve one opening only, as the line to which a link leads: no restart brings them back. */
  transientMeta?: readonly string[];
  /** Whether the pane stays mounted while another tab shows; "visibility" also keeps its effects running. */
  keepAlive?: boolean;
  keepAliveSuspendMode?: "visibility";
  /** Whether the sidebar is folded and the conversation narrow while such a tab shows beside it. */
  needsWidth?: boolean;
  /** The pane is drawn beside all others and never moves in the document. */
  renderMode?: "persistent";
  /** What the agent hears of the active tab. */
  appMeta?: {
    idField: string;
    titleField?: string;
    resolve?(tab: ContextTabItem): Record<string, unknown>;
    metaDeps?: readonly string[];
  };
  /** How an open tab becomes a reference in a message. */
  attachToChat?: {
    refType: string;
    buildRef(tab: ContextTabItem): Omit<ContextAttachment, "refType"> | undefined;
  };

  /** Loads the pane's code ahead of its use. */
  prefetch?(): Promise<unknown>;
  renderPane(tab: ContextTabItem, context: PaneContext): ReactNode;
  /** The tab as its resource is now; nothing leaves the stored one. */
  resolveTabItem?(
    id: string,
    context: Partial<TabContext> & { tabKey: string; persistedItem?: ContextTabItem },
  ): ContextTabItem | undefined;
  getTabLabel?(tab: ContextTabItem): string;
  getTabIcon?(tab: ContextTabItem): ReactNode;
  /** Whether the tab shows another resource, too: what isn't saved of that marks it. */
  holds?(tab: ContextTabItem, resource: { type: string; id: string }): boolean;

  /** Makes something new for a tab of its own; nothing when the person changed their mind. */
  create?(
    place: TabContext,
    argument?: string,
  ): Promise<{ id: string; title: string; meta?: ContextTabItem["meta"] } | undefined>;
  /** Offers `create` wherever people begin something, as by "+" beside a task. */
  quickAction?: { icon: ReactNode; labelKey: TextKey; shortLabelKey: TextKey; keys?: string };

  /** Opens the resource in its own way, in place of a plain tab. */
  onSelect?(tab: ContextTabItem, context: TabContext): void | Promise<void>;
  onRefresh?(tab: ContextTabItem): void;
  /** May ask the person; false keeps the tab open. `next` close after it, each with a question of its own. */
  beforeClose?(
    tab: ContextTabItem,
    context: TabContext,
    next: readonly ContextTabItem[],
  ): boolean | Promise<boolean>;
  /** Ends what belongs to the tab, and changes neither the active tab nor the order of the others. */
  onClose?(tab: ContextTabItem, context: TabContext): void | Promise<void>;
  onAfterClose?(tab: ContextTabItem, context: TabContext): void | Promise<void>;
  /** Nothing has been opened in it yet: who closes it won't miss it. */
  isBlank?(tab: ContextTabItem): boolean;
  /** The closed tab is about to come back: what ended with it can begin anew where it was. */
  beforeReopen?(tab: ContextTabItem, tabScopeKey: string): void;
}

export interface ContextAttachment {
  refType: string;
  resourceId: string;
  label: string;
  meta?: Record<string, unknown>;
}

export type QuickAction = ReturnType<typeof contextRegistry.getQuickActions>[number];

const handlers = new Map<string, ContextTypeHandler>();
let readScope: ((scopeKey: string) => ScopeSnapshot) | undefined;

const getHandler = (type: string) => handlers.get(type);

/** The tab types of the workbench; each room registers its own. */
export const contextRegistry = {
  register(handler: ContextTypeHandler): void {
    handlers.set(handler.type, handler);
  },
  getHandler,
  getHandlerByAppId: (appId: string) => [...handlers.values()].find((handler) => handler.appId === appId),
  /** What people can begin anywhere, in the order of the rooms. */
  getQuickActions: () =>
    [...handlers.values()].flatMap(({ type, appId, create, quickAction }) =>
      create && quickAction ? { type, appId, create, ...quickAction } : [],
    ),
  getAppId: (type: string) => getHandler(type)?.appId,
  getAppMeta: (type: string) => getHandler(type)?.appMeta,
  parseTabKey,
  buildTabKey,

  /** The tab type of what the backend calls `type`; a type that nobody serves stays itself. */
  normalizeBackendType(type: string): string {
    if (handlers.has(type)) return type;
    return [...handlers.values()].find((handler) => handler.backendAliases?.includes(type))?.type ?? type;
  },

  /** The tab as its resource is now, or else as it was stored. */
  currentItem(item: ContextTabItem, context: TabContext): ContextTabItem {
    const { tabKey, type, id } = item;
    return getHandler(type)?.resolveTabItem?.(id, { ...context, tabKey, persistedItem: item }) ?? item;
  },

  getPersistedOnlyPrefixes: () =>
    [...handlers.values()].filter((handler) => handler.persistOnly).map(({ type }) => `${type}:`),

  buildContextAttachment(tab: ContextTabItem): ContextAttachment | undefined {
    const attach = getHandler(tab.type)?.attachToChat;
    const reference = attach?.buildRef(tab);
    return attach && reference && { refType: attach.refType, ...reference };
  },

  /** Opens a resource; true when its type did so in its own way, else the caller opens a plain tab. */
  async dispatchSelect(tab: ContextTabItem, context: TabContext): Promise<boolean> {
    const handler = getHandler(tab.type);
    if (!handler?.onSelect) return false;
    await handler.onSelect(tab, context);
    return true;
  },

  dispatchBeforeClose: async (
    tab: ContextTabItem,
    context: TabContext,
    next: readonly ContextTabItem[] = [],
  ): Promise<boolean> => (await getHandler(tab.type)?.beforeClose?.(tab, context, next)) ?? true,

  /** `needsClose` is false when the type has already taken its tab out of the order. */
  async dispatchClose(
    tab: ContextTabItem,
    context: TabContext,
  ): Promise<{ hasHandler: boolean; needsClose: boolean }> {
    const handler = getHandler(tab.type);
    if (!handler?.onClose) return { hasHandler: false, needsClose: true };

    const scopeKey = context.tabScopeKey || context.spaceId || "";
    const before = readScope?.(scopeKey);
    await handler.onClose(tab, context);
    const finding: CloseFinding | undefined = findBreach(tab, before, readScope?.(scopeKey));
    if (finding?.severity === "violation") reportBreach(tab, finding);
    return { hasHandler: true, needsClose: !finding?.handlerRemovedFromTabOrder };
  },

  async dispatchAfterClose(tab: ContextTabItem, context: TabContext): Promise<void> {
    await getHandler(tab.type)?.onAfterClose?.(tab, context);
  },

  /** The tab store lets the registry see what a closing tab does to its scope. */
  setCloseGuardSnapshotProvider(provider: (scopeKey: string) => ScopeSnapshot): void {
    readScope = provider;
  },
};
