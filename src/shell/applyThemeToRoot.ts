export interface ThemeSnapshot {
  isDark: boolean;
  /** Empty: the document's own colours. */
  colorScheme?: string;
  /** Colours of its own, which win over the scheme's. */
  accent?: string;
  ring?: string;
}

/** The one place that changes how the page looks as a whole. */
export function applyThemeToRoot({ isDark, colorScheme, accent, ring }: ThemeSnapshot): void {
  const root = document.documentElement;
  root.classList.toggle("dark", isDark);
  if (colorScheme) root.setAttribute("data-color-scheme", colorScheme);
  else root.removeAttribute("data-color-scheme");
  setOrRemove("--accent", accent);
  setOrRemove("--ring", ring);

  function setOrRemove(property: string, value: string | undefined) {
    if (value) root.style.setProperty(property, value);
    else root.style.removeProperty(property);
  }
}
