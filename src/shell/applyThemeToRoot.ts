export interface ThemeSnapshot {
  isDark: boolean;
  /** The names of the document's colours; empty: its own. */
  colorScheme?: string;
  /** The theme's own colours, which win over the scheme's. */
  accent?: string;
  ring?: string;
  /** "small" or "large"; missing where text has its usual size. */
  textSize?: string;
  /** "forest"; missing for the usual frame. */
  sidebarTheme?: string;
}

/** The one place that changes how the page looks as a whole. */
export function applyThemeToRoot(look: ThemeSnapshot): void {
  const root = document.documentElement;
  root.classList.toggle("dark", look.isDark);
  mark("data-color-scheme", look.colorScheme);
  mark("data-text-size", look.textSize);
  mark("data-sidebar-theme", look.sidebarTheme);
  setOrRemove("--accent", look.accent);
  setOrRemove("--ring", look.ring);

  function mark(attribute: string, value: string | undefined) {
    if (value) root.setAttribute(attribute, value);
    else root.removeAttribute(attribute);
  }

  function setOrRemove(property: string, value: string | undefined) {
    if (value) root.style.setProperty(property, value);
    else root.style.removeProperty(property);
  }
}
