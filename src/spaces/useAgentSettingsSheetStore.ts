import { create } from "zustand";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";

const AGENT_SETTINGS_SECTIONS = [
  "profile-identity",
  "profile-rules",
  "working-dir",
  /** The section for the device, shown as "working-dir". */
  "device",
  "security",
  "execution-limits",
  "memory",
  "subagents",
  "skills",
  "extensions",
  "archived",
] as const;

export type AgentSettingsSection = (typeof AGENT_SETTINGS_SECTIONS)[number];

interface OpenOptions {
  /** The conversation from which it was opened: what is allowed may hold for this one. */
  sessionId?: string | null;
  /** Whether the folder must be chosen again, because it can't be reached. */
  relocate?: boolean;
}

interface AgentSettingsSheetState {
  isOpen: boolean;
  section: AgentSettingsSection | null;
  spaceId: string | null;
  sessionId: string | null;
  relocate: boolean;
  /** The part of the window in which the sheet was opened: elsewhere it would cover other work. */
  openedIn: string | null;
  open(section: AgentSettingsSection, spaceId: string, options?: OpenOptions): void;
  close(): void;
}

/** The sheet with the settings of one workspace. Any room opens it; `agents` draws it. */
export const useAgentSettingsSheetStore = create<AgentSettingsSheetState>()((set) => ({
  isOpen: false,
  section: null,
  spaceId: null,
  sessionId: null,
  relocate: false,
  openedIn: null,
  open: (section, spaceId, { sessionId = null, relocate = false } = {}) =>
    set({
      isOpen: true,
      section,
      spaceId,
      sessionId,
      relocate,
      openedIn: useMainNavStore.getState().currentTab,
    }),
  close: () => set({ isOpen: false }),
}));

registerStoreReset("agent-settings-sheet", useAgentSettingsSheetStore);
registerResetAction("agent-settings-sheet", "spaceGone", (spaceId) => {
  const { spaceId: shown, close } = useAgentSettingsSheetStore.getState();
  if (shown === spaceId) close();
});
