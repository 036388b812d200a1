import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { isRecord, strings } from "#src/bridge/values.ts";
import { type ById, without } from "#src/services/byId.ts";
import {
  createMigratingStorage,
  PERSIST_KEYS,
  shareBetweenWindows,
  withPersistSafety,
} from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { COLOR_SCHEMES, type ColorSchemeId, DEFAULT_COLOR_SCHEME } from "#src/ui/colorSchemes.ts";
import { applyThemeToRoot } from "./applyThemeToRoot.ts";
import { LayoutConstraints } from "./constants.ts";
import { registerSyncedSetting, saveUiSetting } from "./uiSettingsSync.ts";

export type Theme = "system" | "light" | "dark";
export type UiFontSize = "small" | "default" | "large";
/** The frame around the sheets. */
export type SidebarTheme = "white" | "forest";

/** What is kept between starts. */
interface UIPreferences {
  theme: Theme;
  colorScheme: ColorSchemeId;
  uiFontSize: UiFontSize;
  sidebarTheme: SidebarTheme;
  sidebarCollapsed: boolean;
  sidebarWidth: number;
  /** The kinds of editors that need width and yet have the sidebar beside them, since the person brought it back. */
  sidebarBeside: readonly string[];
  /** Where a conversation stands beside its tabs: "middle" is to their left. */
  chatPosition: "middle" | "right";
  /** The width of a conversation to the right of its tabs. */
  chatSidePanelWidth: number;
  /** The tabs, where they stand to the right of the conversation. */
  canvasSidePanelWidth: number;
  /** The same while an editor shows there that needs width. */
  wideCanvasSidePanelWidth: number;
  agentChatCapsulePlacement: CapsulePlacement;
}

/** Where the conversation floats over the files, while these have the whole window. */
export interface CapsulePlacement {
  side: "left" | "right";
  /** How high the capsule stands, from 0, at the top, to 1. */
  yRatio: number;
}

interface UIState extends UIPreferences {
  /** Whether the sidebar makes room for an editor that needs width. The person's own choice holds again afterwards. */
  isSidebarFolded: boolean;
  /** The kind of the wide editor that is in sight. */
  wideEditor: string | null;
  isMemoOpen: boolean;
  /** Whether the conversation lies open over its tabs, by their scope. */
  appFocusChatOverlayOpenByScopeKey: ById<boolean>;
  setTheme(theme: Theme): void;
  setColorScheme(scheme: ColorSchemeId): void;
  setUIFontSize(size: UiFontSize): void;
  setSidebarTheme(theme: SidebarTheme): void;
  toggleSidebar(): void;
  setSidebarWidth(width: number): void;
  setChatPosition(position: "middle" | "right"): void;
  setChatSidePanelWidth(width: number): void;
  setCanvasSidePanelWidth(width: number): void;
  setWideCanvasSidePanelWidth(width: number): void;
  setAgentChatCapsulePlacement(placement: CapsulePlacement): void;
  setAppFocusChatOverlayOpen(scopeKey: string, isOpen: boolean): void;
  closeMemo(): void;
}

const DEFAULTS: UIPreferences = {
  theme: "system",
  colorScheme: DEFAULT_COLOR_SCHEME,
  uiFontSize: "default",
  sidebarTheme: "white",
  sidebarCollapsed: false,
  sidebarWidth: LayoutConstraints.sidebar.defaultWidth,
  sidebarBeside: [],
  chatPosition: "middle",
  chatSidePanelWidth: LayoutConstraints.chatSidePanel.defaultWidth,
  canvasSidePanelWidth: LayoutConstraints.canvasSidePanel.defaultWidth,
  wideCanvasSidePanelWidth: LayoutConstraints.wideCanvasSidePanel.defaultWidth,
  agentChatCapsulePlacement: { side: "right", yRatio: 1 },
};

const NAMES = Object.keys(DEFAULTS) as (keyof UIPreferences)[];

/** How the user wants the windows to look. One record for all windows of the installation. */
export const useUIStore = create<UIState>()(
  persist(
    (set) => ({
      ...DEFAULTS,
      isSidebarFolded: false,
      wideEditor: null,
      isMemoOpen: false,
      appFocusChatOverlayOpenByScopeKey: {},
      setTheme(theme) {
        set({ theme });
        saveUiSetting("theme");
      },
      setColorScheme(colorScheme) {
        set({ colorScheme });
        saveUiSetting("colorScheme");
      },
      setUIFontSize(uiFontSize) {
        set({ uiFontSize });
        saveUiSetting("fontSize");
      },
      setSidebarTheme: (sidebarTheme) => set({ sidebarTheme }),
      toggleSidebar: () =>
        set((state) => {
          const { wideEditor, sidebarBeside } = state;
          const isHidden = isSidebarHidden(state);
          if (wideEditor === null) return { sidebarCollapsed: !isHidden, isSidebarFolded: false };
          const others = sidebarBeside.filter((kind) => kind !== wideEditor);
          return isHidden
            ? { sidebarCollapsed: false, isSidebarFolded: false, sidebarBeside: [...others, wideEditor] }
            : { isSidebarFolded: true, sidebarBeside: others };
        }),
      setSidebarWidth: (width) => set({ sidebarWidth: widthWithin("sidebar", width) }),
      setChatPosition: (chatPosition) => set({ chatPosition }),
      setChatSidePanelWidth: (width) => set({ chatSidePanelWidth: widthWithin("chatSidePanel", width) }),
      setCanvasSidePanelWidth: (width) =>
        set({ canvasSidePanelWidth: widthWithin("canvasSidePanel", width) }),
      setWideCanvasSidePanelWidth: (width) =>
        set({ wideCanvasSidePanelWidth: widthWithin("wideCanvasSidePanel", width) }),
      setAgentChatCapsulePlacement: (placement) =>
        set({ agentChatCapsulePlacement: knownPlacement(placement) }),
      setAppFocusChatOverlayOpen: (scopeKey, isOpen) =>
        set(({ appFocusChatOverlayOpenByScopeKey: open }) => ({
          appFocusChatOverlayOpenByScopeKey: isOpen ? { ...open, [scopeKey]: true } : without(open, scopeKey),
        })),
      closeMemo: () => set({ isMemoOpen: false }),
    }),
    withPersistSafety<UIState, UIPreferences>({
      name: PERSIST_KEYS.ui,
      storage: createJSONStorage(() => createMigratingStorage(localStorage, ["norvane-ui-store"])),
      partialize: (state) =>
        Object.fromEntries(NAMES.map((name) => [name, state[name]])) as unknown as UIPreferences,
      merge: (kept, current) => ({
        ...current,
        ...known({ ...current, ...(kept as Partial<UIPreferences>) }),
      }),
    }),
  ),
);

export const isSidebarHidden = (state: Pick<UIState, "sidebarCollapsed" | "isSidebarFolded">): boolean =>
  state.sidebarCollapsed || state.isSidebarFolded;

/** A value that this version does not know falls back to the default, and a width to the nearest one. */
function known(kept: UIPreferences): UIPreferences {
  return {
    theme: isTheme(kept.theme) ? kept.theme : DEFAULTS.theme,
    colorScheme: isColorScheme(kept.colorScheme) ? kept.colorScheme : DEFAULTS.colorScheme,
    uiFontSize: isFontSize(kept.uiFontSize) ? kept.uiFontSize : DEFAULTS.uiFontSize,
    sidebarTheme: kept.sidebarTheme === "forest" ? "forest" : "white",
    sidebarCollapsed: kept.sidebarCollapsed === true,
    sidebarWidth: widthWithin("sidebar", kept.sidebarWidth),
    sidebarBeside: strings(kept.sidebarBeside),
    chatPosition: kept.chatPosition === "right" ? "right" : "middle",
    chatSidePanelWidth: widthWithin("chatSidePanel", kept.chatSidePanelWidth),
    canvasSidePanelWidth: widthWithin("canvasSidePanel", kept.canvasSidePanelWidth),
    wideCanvasSidePanelWidth: widthWithin("wideCanvasSidePanel", kept.wideCanvasSidePanelWidth),
    agentChatCapsulePlacement: knownPlacement(kept.agentChatCapsulePlacement),
  };
}

function knownPlacement(kept: unknown): CapsulePlacement {
  const { side, yRatio } = isRecord(kept) ? kept : {};
  return {
    side: side === "left" ? "left" : "right",
    yRatio: typeof yRatio === "number" ? Math.min(Math.max(yRatio, 0), 1) : 1,
  };
}

function isTheme(value: unknown): value is Theme {
  return ["system", "light", "dark"].includes(value as string);
}

function isFontSize(value: unknown): value is UiFontSize {
  return ["small", "default", "large"].includes(value as string);
}

function isColorScheme(value: unknown): value is ColorSchemeId {
  return Object.hasOwn(COLOR_SCHEMES, value as string);
}

function widthWithin(part: keyof typeof LayoutConstraints, width: number): number {
  const limits: { minWidth: number; maxWidth?: number; defaultWidth: number } = LayoutConstraints[part];
  if (!Number.isFinite(width)) return limits.defaultWidth;
  return Math.round(Math.min(Math.max(width, limits.minWidth), limits.maxWidth ?? Infinity));
}

registerSyncedSetting("theme", {
  read: () => useUIStore.getState().theme,
  apply: (theme) => isTheme(theme) && useUIStore.setState({ theme }),
});
registerSyncedSetting("colorScheme", {
  read: () => useUIStore.getState().colorScheme,
  apply: (colorScheme) => isColorScheme(colorScheme) && useUIStore.setState({ colorScheme }),
});
registerSyncedSetting("fontSize", {
  read: () => useUIStore.getState().uiFontSize,
  apply: (uiFontSize) => isFontSize(uiFontSize) && useUIStore.setState({ uiFontSize }),
});

// it belongs to the person, who finds it again on signing in
registerResetAction("ui-preferences", "reset", () => {
  useUIStore.setState({
    theme: DEFAULTS.theme,
    colorScheme: DEFAULTS.colorScheme,
    uiFontSize: DEFAULTS.uiFontSize,
    sidebarTheme: DEFAULTS.sidebarTheme,
    appFocusChatOverlayOpenByScopeKey: {},
  });
});

shareBetweenWindows(useUIStore);

const prefersDark = matchMedia("(prefers-color-scheme: dark)");

useUIStore.subscribe(applyLook);
prefersDark.addEventListener("change", applyLook);
applyLook();

function applyLook(): void {
  const { theme, colorScheme, uiFontSize, sidebarTheme } = useUIStore.getState();
  applyThemeToRoot({
    isDark: theme === "dark" || (theme === "system" && prefersDark.matches),
    colorScheme,
    ...(uiFontSize !== "default" && { textSize: uiFontSize }),
    ...(sidebarTheme !== "white" && { sidebarTheme }),
  });
}
