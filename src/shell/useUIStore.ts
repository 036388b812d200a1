import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { createMigratingStorage, PERSIST_KEYS, withPersistSafety } from "#src/services/persist.ts";
import { COLOR_SCHEMES, type ColorSchemeId, DEFAULT_COLOR_SCHEME } from "#src/ui/colorSchemes.ts";
import { applyThemeToRoot } from "./applyThemeToRoot.ts";

export type Theme = "system" | "light" | "dark";

interface UIState {
  theme: Theme;
  colorScheme: ColorSchemeId;
  sidebarCollapsed: boolean;
  chatSidePanelCollapsed: boolean;
  isMemoOpen: boolean;
  setTheme(theme: Theme): void;
  setColorScheme(scheme: ColorSchemeId): void;
  setChatSidePanelCollapsed(collapsed: boolean): void;
  closeMemo(): void;
}

/** How the user wants the windows to look. One record for all windows of the installation. */
export const useUIStore = create<UIState>()(
  persist(
    (set) => ({
      theme: "system",
      colorScheme: DEFAULT_COLOR_SCHEME,
      sidebarCollapsed: false,
      chatSidePanelCollapsed: false,
      isMemoOpen: false,
      setTheme: (theme) => set({ theme }),
      setColorScheme: (colorScheme) => set({ colorScheme }),
      setChatSidePanelCollapsed: (chatSidePanelCollapsed) => set({ chatSidePanelCollapsed }),
      closeMemo: () => set({ isMemoOpen: false }),
    }),
    withPersistSafety<UIState, Partial<UIState>>({
      name: PERSIST_KEYS.ui,
      storage: createJSONStorage(() => createMigratingStorage(localStorage, ["norvane-ui-store"])),
      partialize: ({ theme, colorScheme, sidebarCollapsed, chatSidePanelCollapsed }) => ({
        theme,
        colorScheme,
        sidebarCollapsed,
        chatSidePanelCollapsed,
      }),
      merge: (persisted, current) => keepKnown({ ...current, ...(persisted as Partial<UIState>) }),
    }),
  ),
);

const prefersDark = matchMedia("(prefers-color-scheme: dark)");

useUIStore.subscribe(applyLook);
prefersDark.addEventListener("change", applyLook);
window.addEventListener("storage", followOtherWindows);
applyLook();

/** A value that this version does not know falls back to the default. */
function keepKnown(state: UIState): UIState {
  return {
    ...state,
    theme: ["system", "light", "dark"].includes(state.theme) ? state.theme : "system",
    colorScheme: Object.hasOwn(COLOR_SCHEMES, state.colorScheme) ? state.colorScheme : DEFAULT_COLOR_SCHEME,
  };
}

function applyLook(): void {
  const { theme, colorScheme } = useUIStore.getState();
  applyThemeToRoot({ isDark: theme === "dark" || (theme === "system" && prefersDark.matches), colorScheme });
}

/** Otherwise the next write of this window would undo what another one chose. */
function followOtherWindows(event: StorageEvent): void {
  if (event.key === PERSIST_KEYS.ui && event.newValue) void useUIStore.persist.rehydrate();
}
