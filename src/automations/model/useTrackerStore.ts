import { create } from "zustand";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { openTaskPage } from "#src/shell/taskPages.ts";
import type { TrackerInitialValues } from "../form/trackerForm.ts";

const TRACKER_VIEW_MODES = ["overview", "list", "agenda", "kanban"] as const;
export type TrackerViewMode = (typeof TRACKER_VIEW_MODES)[number];

export const AUTOMATIONS_PAGE = "automations";
const VIEW_MODE_KEY = "norvane:tracker:viewMode";

interface TrackerState {
  viewMode: TrackerViewMode;
  /** The automation whose runs the page shows, in the place of all automations. */
  openId: string | null;
  /** The form, for a new one or for one that stands. */
  dialogState: { editTask?: TrackerRecord; initial?: TrackerInitialValues } | null;
}

/** What the page of the automations shows. They themselves come by `useTrackerTaskList()`. */
export const useTrackerStore = create<TrackerState>()(() => ({
  viewMode: readTrackerViewMode(),
  openId: null,
  dialogState: null,
}));

registerStoreReset("automations", useTrackerStore);

export function setViewMode(viewMode: TrackerViewMode): void {
  useTrackerStore.setState({ viewMode });
  localStorage.setItem(VIEW_MODE_KEY, viewMode);
}

function readTrackerViewMode(): TrackerViewMode {
  const stored = localStorage.getItem(VIEW_MODE_KEY);
  return TRACKER_VIEW_MODES.find((mode) => mode === stored) ?? "list";
}

export const createAutomation = (initial: TrackerInitialValues = {}): void =>
  useTrackerStore.setState({ dialogState: { initial } });

export const editAutomation = (editTask: TrackerRecord): void =>
  useTrackerStore.setState({ dialogState: { editTask } });

/** Opens the automations from anywhere in the window: all of them, or one with its runs. */
export function openAutomations(openId: string | null = null): void {
  useTrackerStore.setState({ openId });
  openTaskPage(AUTOMATIONS_PAGE);
}
