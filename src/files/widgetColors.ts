/** What agents can name in a widget, as `var(--text)`, so that it fits the window: by the window's own colours. */
const TOKENS = {
  text: "--foreground",
  muted: "--muted-foreground",
  line: "--border",
  surface: "--surface",
  "chart-1": "--chart-1",
  "chart-2": "--chart-2",
  "chart-3": "--chart-3",
  "chart-4": "--chart-4",
  "chart-5": "--chart-5",
};

/** The colours of a widget as the window looks now. */
export function widgetColorStyle(): string {
  const style = getComputedStyle(document.documentElement);
  const value = (token: string) => style.getPropertyValue(token).trim();
  const colors = Object.entries(TOKENS).map(([name, token]) => `--${name}: hsl(${value(token)});`);
  return `:root { ${colors.join(" ")} --accent: ${value("--accent-mark")}; }`;
}

export const widgetSurface = (): string =>
  `hsl(${getComputedStyle(document.documentElement).getPropertyValue("--surface").trim()})`;
