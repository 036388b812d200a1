import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isRecord, text } from "#src/bridge/values.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { type ById, without } from "#src/services/byId.ts";
import { shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";

/** What stands side by side: the conversation, its tabs, or both. */
export type TaskViewMode = "chat-focus" | "split" | "app-focus";
export type WorkspaceListSortMode = "activity" | "name";
export const DRIVE_VIEWS = ["all", "recent", "shared"] as const;
export type DriveView = (typeof DRIVE_VIEWS)[number];

interface Kept {
  /**
   * The workspaces last used, by user and organisation: colleagues who share this computer each come back to their own.
   */
  lastUsedWorkspaceIds: ById<string>;
  /** Groups of the sidebar's list, also by user and organisation. */
  collapsedGroups: ById<readonly string[]>;
  workspaceListSortMode: WorkspaceListSortMode;
  /** What the sidebar of the Drive lists. */
  driveView: DriveView;
  /** The parts of the window in the rail, from top to bottom, by user. */
  railOrders: ById<readonly string[]>;
  /**
   * How a task and its tabs show, by tab scope, the latest at the end. A scope without one shows its tabs as soon as it
   * has some.
   */
  taskViewModes: ById<TaskViewMode>;
}

interface SpaceViewPrefsState extends Kept {
  /**
   * The same for the scopes that this window has shown: what another window chooses later doesn't change them, as the
   * files may stand on a second screen. Null for the mode that a scope has by itself.
   */
  ownViewModes: ById<TaskViewMode | null>;
  getLastUsedWorkspaceId(organizationId: string | null | undefined): string | undefined;
  rememberWorkspace(organizationId: string, workspaceId: string): void;
  toggleGroup(organizationId: string, group: string): void;
  setWorkspaceListSortMode(mode: WorkspaceListSortMode): void;
  setDriveView(view: DriveView): void;
  setRailOrder(order: readonly string[]): void;
  /** Notes that this window shows the scope from now on. */
  noteShown(scopeKey: string): void;
  /** Chooses how a scope shows its task; null for the mode that it has by itself. */
  setTaskViewMode(scopeKey: string, mode: TaskViewMode | null): void;
}

/** Conversations whose arrangement is kept; older ones open as new ones do. */
const KEPT_MODES = 300;
/** Where it is kept over a reload how this window shows each scope. */
const OWN_MODES = "view-modes";

/** How the user arranged the workbench, kept between starts. */
export const useSpaceViewPrefsStore = create<SpaceViewPrefsState>()(
  persist(
    (set, get) => ({
      lastUsedWorkspaceIds: {},
      collapsedGroups: {},
      workspaceListSortMode: "activity",
      driveView: "all",
      railOrders: {},
      taskViewModes: {},
      ownViewModes: readOwnModes(),

      getLastUsedWorkspaceId(organizationId) {
        if (!organizationId) return undefined;
        const key = viewKeyOf(organizationId);
        return text(readFromWindow(`workspace:${key}`)) ?? get().lastUsedWorkspaceIds[key];
      },
      rememberWorkspace(organizationId, workspaceId) {
        const key = viewKeyOf(organizationId);
        keepInWindow(`workspace:${key}`, workspaceId);
        set((state) => ({ lastUsedWorkspaceIds: { ...state.lastUsedWorkspaceIds, [key]: workspaceId } }));
      },
      toggleGroup: (organizationId, group) =>
        set(({ collapsedGroups }) => {
          const key = viewKeyOf(organizationId);
          const collapsed = collapsedGroups[key] ?? [];
          const next = collapsed.includes(group)
            ? collapsed.filter((other) => other !== group)
            : [...collapsed, group];
          return { collapsedGroups: { ...collapsedGroups, [key]: next } };
        }),
      setWorkspaceListSortMode: (workspaceListSortMode) => set({ workspaceListSortMode }),
      setDriveView: (driveView) => set({ driveView }),
      setRailOrder: (order) =>
        set(({ railOrders }) => ({ railOrders: { ...railOrders, [accounts().userId() ?? ""]: order } })),
      noteShown(scopeKey) {
        const { ownViewModes, taskViewModes } = get();
        if (!(scopeKey in ownViewModes))
          set({ ownViewModes: keepOwnMode(ownViewModes, scopeKey, taskViewModes[scopeKey] ?? null) });
      },
      setTaskViewMode: (scopeKey, mode) =>
        set(({ taskViewModes, ownViewModes }) => {
          const own = { ownViewModes: keepOwnMode(ownViewModes, scopeKey, mode) };
          const others = without(taskViewModes, scopeKey);
          if (!mode) return { ...own, taskViewModes: others };
          const latest = Object.entries(others).slice(1 - KEPT_MODES);
          return { ...own, taskViewModes: { ...Object.fromEntries(latest), [scopeKey]: mode } };
        }),
    }),
    withPersistSafety<SpaceViewPrefsState, Kept>({
      name: "norvane-space-view-prefs",
      partialize: ({
        lastUsedWorkspaceIds,
        collapsedGroups,
        workspaceListSortMode,
        driveView,
        railOrders,
        taskViewModes,
      }) => ({
        lastUsedWorkspaceIds,
        collapsedGroups,
        workspaceListSortMode,
        driveView,
        railOrders,
        taskViewModes,
      }),
      merge: (kept, current) => ({ ...current, ...readKept(kept) }),
    }),
  ),
);

shareBetweenWindows(useSpaceViewPrefsStore);

/** What the person chose for the scope, as this window shows it. */
export const chosenViewMode = (
  { ownViewModes, taskViewModes }: Pick<SpaceViewPrefsState, "ownViewModes" | "taskViewModes">,
  scopeKey: string,
): TaskViewMode | null =>
  scopeKey in ownViewModes ? ownViewModes[scopeKey]! : (taskViewModes[scopeKey] ?? null);

function readOwnModes(): ById<TaskViewMode | null> {
  const kept = readFromWindow(OWN_MODES);
  const isMode = ([, mode]: [string, unknown]) => mode === null || isTaskViewMode(mode);
  return isRecord(kept)
    ? (Object.fromEntries(Object.entries(kept).filter(isMode)) as ById<TaskViewMode>)
    : {};
}

function keepOwnMode(modes: ById<TaskViewMode | null>, scopeKey: string, mode: TaskViewMode | null) {
  const next = { ...modes, [scopeKey]: mode };
  keepInWindow(OWN_MODES, next);
  return next;
}

/** The key of what a user has in an organisation. */
export const viewKeyOf = (organizationId: string) => `${accounts().userId()}/${organizationId}`;

function readKept(kept: unknown): Kept {
  const record = isRecord(kept) ? kept : {};
  const read = <Value>(name: keyof Kept, isValid: (value: unknown) => value is Value): ById<Value> => {
    const entries = isRecord(record[name]) ? Object.entries(record[name]) : [];
    return Object.fromEntries(entries.filter((entry): entry is [string, Value] => isValid(entry[1])));
  };
  return {
    lastUsedWorkspaceIds: read("lastUsedWorkspaceIds", isText),
    collapsedGroups: read("collapsedGroups", isTextList),
    workspaceListSortMode: record["workspaceListSortMode"] === "name" ? "name" : "activity",
    driveView: DRIVE_VIEWS.find((view) => view === record["driveView"]) ?? "all",
    railOrders: read("railOrders", isTextList),
    taskViewModes: read("taskViewModes", isTaskViewMode),
  };
}

// functions, as the store reads its record while this module still loads
function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

function isTaskViewMode(value: unknown): value is TaskViewMode {
  return value === "chat-focus" || value === "split" || value === "app-focus";
}
