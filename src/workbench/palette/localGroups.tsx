/*
 * Builds palette groups from what the window's stores, shortcuts and parts already hold. With
 * nothing typed these are the tabs of the open task, the latest tasks and a few commands; with
 * search terms all of the groups are filtered by name, and workspaces and settings join them. Each
 * entry carries an `open` that first brings its workspace or conversation into view where it needs
 * one. The ids `task:` and `space:` have the same form as the keys of server hits in
 * `foundGroups.tsx`, which lets those be left out there.
 */
import { Folder } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { hasAll, termsOf } from "#protocol/search/terms.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { inSessionOrder, latestSessions } from "#src/chat/runtime/sessionOrder.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { sessionAge } from "#src/chat/sessions/sessionAge.ts";
import { SessionStatusIcon } from "#src/chat/sessions/sessionStatusIcon.tsx";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { useOfferedSections } from "#src/settings/offeredSections.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { conversationScopeKey, draftSpaceId } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { type SpaceRecord, useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Keys } from "#src/ui/keys.tsx";
import { type Shortcut, useShortcuts } from "#src/ui/shortcuts.ts";
import { goIntoActiveTab } from "../canvas/tabCommands.ts";
import { currentItem, iconOf, labelOf } from "../canvas/tabLook.tsx";
import { windowParts } from "../home/windowParts.tsx";
import { navigateToSearchResult, showSpace } from "./openHit.ts";
import { markTitle, matching, type PaletteEntry, type PaletteGroup } from "./paletteEntry.ts";
import { PALETTE_COMMAND } from "./paletteStore.ts";
import type { OpenedHit } from "./searchMemory.ts";

/**
 * Applies to each group by itself, after matching, so the order of the items decides which matches
 * are seen.
 */
const MOST_SHOWN = 6;
/** Finds commands for what people do next who look for nothing that is there. */
const BEGINNINGS = /^(task\.new$|tabs\.(begin|open|reopen)|part)/;

/**
 * What this window knows by itself: it stands there with the first letter, above what the server finds. Before
 * anything is typed it is what people most likely go on with.
 */
export function useLocalGroups(query: string): PaletteGroup[] {
  const { t, i18n } = useTranslation("globalSearch");
  const terms = termsOf(query);
  // Rests on the terms and not on the raw text: a query that yields no terms is treated like an
  // empty one.
  const isSearch = terms.length > 0;
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId()) ?? "";
  const { spaces, selectedSpace } = useSpaceStore();
  const workspaces = workspacesOf(spaces, organizationId);
  const sessionsBySpaceId = useChatStore((state) => state.sessionsBySpaceId);
  // Workspaces whose sessions aren't in the store add nothing; the list covers just the workspaces
  // of the current organisation.
  const sessions = workspaces.flatMap(({ id }) => sessionsBySpaceId[id] ?? []);
  const tabs = useTabs(selectedSpace, workspaces, sessions, isSearch);
  const commands = useCommands();
  const pages = useOfferedSections();

  const nameOf = (session: ChatSession) => session.title || i18n.t("chat:panel.newChat", "新任务");
  const spaceName = (spaceId: string) => workspaces.find(({ id }) => id === spaceId)?.name;
  const groupOf = <Item,>(
    id: string,
    label: string,
    items: readonly Item[],
    entryOf: (item: Item, name: string) => PaletteEntry,
    nameOfItem: (item: Item) => string,
    isAskedFor = false,
  ): PaletteGroup => {
    // `isAskedFor` lets items through unfiltered when the group's own name was typed, since their
    // names needn't contain that word.
    const found = isSearch && !isAskedFor ? matching(items, terms, nameOfItem) : items;
    return {
      id,
      label,
      entries: found.slice(0, MOST_SHOWN).map((item) => entryOf(item, markTitle(nameOfItem(item), query))),
    };
  };

  const groups = [
    groupOf("tabs", t("groups.tabs", "打开的标签"), tabs, tabEntry, ({ item }) => labelOf(item)),
    groupOf(
      "tasks",
      t("groups.tasks", "任务"),
      // whoever types "new task" wants none of those without a name
      isSearch ? inSessionOrder(sessions.filter(({ title }) => title)) : latestSessions(sessions, MOST_SHOWN),
      (session, title) => ({
        id: `task:${session.id}`,
        icon: <SessionStatusIcon session={session} />,
        title,
        end: [spaceName(session.space_id), sessionAge(session)].filter(Boolean).join(" · "),
        hit: hitOf(session, nameOf(session)),
        // The hit carries the name shown, so a task without a title is passed on as "新任务".
        open: () => navigateToSearchResult(hitOf(session, nameOf(session))),
      }),
      nameOf,
    ),
  ];
  // no page is called "settings"
  const wantsAllPages = hasAll(t("groups.settings", "设置"), terms);
  // A page gives one item for its title and one for each name it holds: with two held names it can
  // be found in three ways, all opening the same page. When all pages are wanted, the held names
  // are left out so that they don't use up the few places.
  const settings = pages.flatMap((page) =>
    [page.titleKey, ...(wantsAllPages ? [] : (page.holds ?? []))].map((nameKey) => ({ page, nameKey })),
  );
  // A function, so that these groups are built only during a search.
  const onlyWhenSearched = () => [
    groupOf("workspaces", t("types.space", "工作空间"), workspaces, workspaceEntry, ({ name }) => name),
    groupOf(
      "settings",
      t("groups.settings", "设置"),
      settings,
      ({ page: { category, section, titleKey, icon: Icon }, nameKey }, title) => ({
        id: `settings:${category}:${section}:${nameKey}`,
        icon: <Icon />,
        title,
        end: nameKey === titleKey ? undefined : i18n.t(titleKey),
        open: () => useSettingsSpaceStore.getState().setRoute({ category, section }),
      }),
      ({ nameKey }) => i18n.t(nameKey),
      wantsAllPages,
    ),
  ];
  return [
    ...groups,
    groupOf(
      "commands",
      t("groups.commands", "操作"),
      isSearch ? commands : commands.filter(({ id }) => BEGINNINGS.test(id)),
      commandEntry,
      ({ label }) => label,
    ),
    ...(isSearch ? onlyWhenSearched() : []),
  ].filter(({ entries }) => entries.length > 0);
}

/**
 * `id` and `session_id` are equal on purpose: `OPENERS.message` takes that as the conversation
 * itself and looks for no single message in it.
 */
const hitOf = ({ id, space_id }: ChatSession, title: string): OpenedHit => ({
  type: "message",
  id,
  title,
  space_id,
  session_id: id,
});

interface OpenTab {
  item: ContextTabItem;
  scopeKey: string;
  /** The workspace of the conversation or new task beside which the tab stands. */
  spaceId: string;
  /** The tab's conversation, when that is another one than is open. */
  task: ChatSession | undefined;
}

/** The tabs of the task that is open, and in a search those of all others, too. */
function useTabs(
  selectedSpace: SpaceRecord | null,
  workspaces: readonly SpaceRecord[],
  sessions: readonly ChatSession[],
  isSearch: boolean,
): OpenTab[] {
  const scopes = useSpaceContextTabsStore((state) => state.scopes);
  // Without a selected space the current scope gets no `spaceId` below and so contributes no tabs.
  const currentKey = selectedSpace ? resolveSpaceTabScopeKey(selectedSpace.id) : "";
  // Stays empty outside a search, where only the current scope is visited and needs no task.
  const tasks = new Map(
    isSearch ? sessions.map((session) => [conversationScopeKey(session.id), session]) : [],
  );
  const tabs = new Map<string, OpenTab>();
  // The current scope goes first and the set removes its repetition among the stored ones. Since a
  // tab key is taken once, a tab open in several places is listed as the one here.
  for (const scopeKey of new Set([currentKey, ...(isSearch ? Object.keys(scopes) : [])])) {
    const isHere = scopeKey === currentKey;
    const task = isHere ? undefined : tasks.get(scopeKey);
    const ofNewTask = draftSpaceId(scopeKey);
    // Another scope belongs either to a known session or to a new task in a known workspace; if
    // neither fits, `spaceId` is undefined and its tabs are skipped.
    const spaceId = isHere
      ? selectedSpace?.id
      : (task?.space_id ?? workspaces.find(({ id }) => id === ofNewTask)?.id);
    const { order = [], items = {} } = scopes[scopeKey] ?? {};
    // what this window doesn't know may lie in another organisation
    for (const tabKey of spaceId ? order : []) {
      // The order may name a key that has no stored item.
      const stored = items[tabKey];
      if (!stored || !spaceId || tabs.has(tabKey)) continue;
      // The stored item is passed through `currentItem` with its scope, and the result is used
      // both for the label that is matched and for opening.
      const item = currentItem(stored, { spaceId, tabScopeKey: scopeKey });
      tabs.set(tabKey, { item, scopeKey, spaceId, task });
    }
  }
  return [...tabs.values()];
}

const tabEntry = ({ item, scopeKey, spaceId, task }: OpenTab, title: string): PaletteEntry => ({
  id: `tab:${item.tabKey}`,
  icon: iconOf(item),
  title,
  end: task?.title,
  async open() {
    // A tab of another task needs that conversation entered first; other tabs need just their
    // workspace. If that fails, the tab isn't opened, as its scope wouldn't be in view.
    if (task ? !(await enterChatSession(spaceId, task.id)) : !showSpace(spaceId)) return;
    openTab(scopeKey, item);
    // Must follow `openTab`, because it goes into whichever tab is active in that scope.
    goIntoActiveTab(scopeKey);
  },
});

const workspaceEntry = ({ id, name, working_dir }: SpaceRecord, title: string): PaletteEntry => {
  // Holds the plain name, while `title` is the marked form for display.
  const hit = { type: "space", id, title: name } as const;
  return {
    id: `space:${id}`,
    icon: <Folder />,
    title,
    end: working_dir,
    hit,
    open: () => navigateToSearchResult(hit),
  };
};

interface Command {
  id: string;
  label: string;
  icon: Shortcut["icon"];
  /**
   * Undefined where there is no shortcut; the entry then shows nothing at its end.
   */
  keys: string | undefined;
  run(): void;
}

/** What the window can do now, and the parts that it has. */
function useCommands(): Command[] {
  const { i18n } = useTranslation();
  const shortcuts = useShortcuts();
  // Keyed by id, so of two shortcuts with the same id the later one is used, in the earlier one's
  // place. A shortcut without a label can't be listed, and one without `isEnabled` counts as
  // enabled.
  const byId = new Map(
    shortcuts
      .filter(({ id, label, isEnabled }) => id !== PALETTE_COMMAND && label && (isEnabled?.() ?? true))
      .map(({ id, label, icon, keys = [], run }) => {
        // `keys` may be one combination or several, and the first is shown: `["a", "b"]` gives
        // `a`, a missing value gives undefined.
        const command: Command = { id, label: label!(), icon, keys: [keys].flat()[0], run: () => run() };
        return [id, command];
      }),
  );
  // The prefix `part.` is what `BEGINNINGS` matches, so parts are also offered before anything is
  // typed.
  const parts = windowParts().map(({ id, icon: Icon, label, open }) => ({
    id: `part.${id}`,
    label: i18n.t(label),
    icon: <Icon />,
    keys: undefined,
    run: open,
  }));
  // the one that people mean most comes first, whichever part of the window was there first
  const isNewTask = ({ id }: Command) => Number(id === "task.new");
  // Only `task.new` scores 1 and moves to the front; the sort is stable, so the others keep their
  // order.
  return [...byId.values(), ...parts].sort((one, other) => isNewTask(other) - isNewTask(one));
}

const commandEntry = ({ id, icon, keys, run }: Command, title: string): PaletteEntry => ({
  id: `command:${id}`,
  icon,
  title,
  end: keys && <Keys>{keys}</Keys>,
  open: run,
});
