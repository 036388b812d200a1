/*
 * Collects what can be opened from the home page and sorts it into groups. The first hook turns
 * several sources into one shape: new tabs, app homes, local apps, nimlets and parts of the
 * window, each with its own way to open. The second hook takes that list, lifts the pinned entries
 * out in front and splits the rest by group. Callers pass the result of the first hook to the
 * second.
 */
import { AppWindow, Puzzle } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { connectAppCenter, openLocalApp, useAppCenterStore } from "#src/apps/openLocalApp.ts";
import { NIMLETS } from "#src/apps/tabTypes.ts";
import { useIsAppEnabled } from "#src/resources/appSettings.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { isSidebarHidden, useUIStore } from "#src/shell/useUIStore.ts";
import { useNewTabEntries } from "../canvas/newTabMenu.tsx";
import { DRIVE } from "#src/resources/driveScope.ts";
import { appHomes } from "./appHomes.tsx";
import { openAppHome } from "./homeTabs.ts";
import { usePinnedApps } from "./usePinnedApps.ts";
import { windowParts } from "./windowParts.tsx";

/** Something to begin with, or to look at. */
export interface SpaceAppEntry {
  /**
   * Pins are matched by this id. The prefixes "new:", "local:" and "part:" keep apart entries from
   * different sources that would otherwise share one.
   */
  id: string;
  label: string;
  icon: ReactNode;
  keys?: string | undefined;
  groupId: "start" | "begin" | "browse" | "apps" | "parts";
  /** The frame around this page leads there. */
  isInSight?: boolean;
  open(): unknown;
}

export interface SpaceAppGroup {
  id: SpaceAppEntry["groupId"] | "pinned";
  label: string;
  entries: readonly SpaceAppEntry[];
}

export function useSpaceAppEntries(context: TabContext): SpaceAppEntry[] {
  const { i18n } = useTranslation("context");
  const isAppEnabled = useIsAppEnabled(context.spaceId);
  const offered = useNewTabEntries(context);
  // any folder where the workspace has none of its own
  const folder = offered.some(({ id }) => id === "workspace") ? "workspace" : "kivfolder";
  // If "workspace" is offered it joins the start group, and "kivfolder" falls to begin; if it is
  // not, "kivfolder" takes its place in start.
  const begin = offered.map(({ id, label, icon, shortcut, onSelect }): SpaceAppEntry => ({
    id: `new:${id}`,
    label,
    icon,
    keys: shortcut,
    groupId: id === folder || START.has(id) ? "start" : "begin",
    open: onSelect,
  }));
  const browse = appHomes()
    .filter(({ appId }) => isAppEnabled(appId))
    .map(({ appId, icon: Icon, label }): SpaceAppEntry => ({
      id: appId,
      label: i18n.t(label),
      icon: <Icon />,
      groupId: "browse",
      open: () => openAppHome(context, appId),
    }));
  const { items } = useAppCenterStore(({ snapshot }) => snapshot);
  // Connects once for each mount; what connectAppCenter returns is used by React as the cleanup.
  useEffect(connectAppCenter, []);
  const local = items
    .filter(({ canOpen }) => canOpen)
    .map(({ app }): SpaceAppEntry => ({
      id: `local:${app.id}`,
      label: app.name,
      icon: <AppWindow />,
      groupId: "apps",
      open: () => openLocalApp(context.tabScopeKey, app),
    }));
  const nimlets: SpaceAppEntry = {
    id: NIMLETS,
    label: i18n.t("nimlets:title"),
    icon: <Puzzle />,
    groupId: "apps",
    open: () => openTab(context.tabScopeKey, { type: NIMLETS, id: NIMLETS }),
  };
  // A part outside the rail counts as in sight only while the sidebar is shown, so hiding the
  // sidebar brings it into the list here.
  const isSidebarInSight = !useUIStore(isSidebarHidden);
  // what lies in the Drive is there already
  const parts = windowParts()
    .filter(({ id }) => id !== DRIVE)
    .map(({ id, icon: Icon, label, isInRail, open }): SpaceAppEntry => ({
      id: `part:${id}`,
      label: i18n.t(label),
      icon: <Icon />,
      groupId: "parts",
      isInSight: isInRail === true || isSidebarInSight,
      open,
    }));
  return [...begin, ...browse, ...local, nimlets, ...parts];
}

/** What people begin most. */
const START: ReadonlySet<string> = new Set(["kivdoc", "kivdata", "kivslide", "terminal", "kivweb"]);

/**
 * Sets the order of the groups on the page, after the pinned ones.
 */
const GROUPS = ["start", "begin", "browse", "apps", "parts"] as const;

/** What the person has pinned stands first, and nowhere else. */
export function useSpaceAppGroups(
  entries: readonly SpaceAppEntry[],
  { spaceId }: TabContext,
): SpaceAppGroup[] {
  const { t } = useTranslation(["context", "sidebar"]);
  const ids = usePinnedApps((state) => state.pinnedAppIds);
  // Keeps the order of the pins. An id with no entry at present, such as an app that is not
  // enabled here, yields nothing, but its pin stays in the store.
  const pinned = ids.flatMap((id) => entries.find((entry) => entry.id === id) ?? []);
  const labels = {
    start: t("desktop.group.begin", "开始"),
    begin: t("desktop.sidebar.moreApps", "更多"),
    browse: spaceId
      ? t("desktop.group.browse", "这个工作空间里的内容")
      : t("sidebar:rail.domains.cloud-docs", "云文档"),
    apps: t("desktop.group.apps", "应用"),
    parts: t("desktop.group.parts", "AI 分身与自动化"),
  };
  // The test against pinned compares objects, which works because both come from the same entries
  // array. Parts in sight are left out here, though a pinned one still shows among the pinned.
  const groups = GROUPS.map((id) => ({
    id,
    label: labels[id],
    entries: entries.filter((entry) => entry.groupId === id && !entry.isInSight && !pinned.includes(entry)),
  }));
  return [{ id: "pinned" as const, label: t("library.pinned", "已置顶"), entries: pinned }, ...groups].filter(
    (group) => group.entries.length > 0,
  );
}
