import { PERSIST_KEYS } from "#src/services/persist.ts";

/** Puts the stored theme on the page before the store that owns it has loaded; the colours stay as they are. */
export function applyStoredTheme(): void {
  const theme = readTheme();
  const isDark =
    theme === "dark" || (theme === "system" && matchMedia("(prefers-color-scheme: dark)").matches);
  document.documentElement.classList.toggle("dark", isDark);
}

/** The first record with a theme that is known; an older record counts only where the newer one has none. */
function readTheme(): string {
  for (const key of [PERSIST_KEYS.ui, "norvane-ui-store"]) {
    try {
      const record = JSON.parse(localStorage.getItem(key) ?? "null");
      const theme = record?.state?.theme ?? record?.theme;
      if (["system", "light", "dark"].includes(theme)) return theme;
    } catch {
      // broken: the next one may be whole
    }
  }
  return "system";
}
