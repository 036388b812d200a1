import type { ITheme } from "@xterm/xterm";

/** The colours of code: a terminal looks like everything else that is let into a sheet. */
const COLORS = {
  background: "--sunken",
  foreground: "--foreground",
  cursor: "--foreground",
  cursorAccent: "--sunken",
  selectionBackground: "--selected",
  scrollbarSliderBackground: "--border",
  scrollbarSliderHoverBackground: "--border-strong",
  scrollbarSliderActiveBackground: "--border-strong",
  red: "--danger",
  green: "--success",
  yellow: "--warning",
  blue: "--code-function",
  magenta: "--code-keyword",
  cyan: "--code-type",
  brightRed: "--danger",
  brightGreen: "--code-string",
  brightYellow: "--code-number",
  brightBlue: "--info",
  brightMagenta: "--code-keyword",
  brightCyan: "--code-type",
  brightBlack: "--faint-foreground",
} as const satisfies Partial<Record<keyof ITheme, string>>;

/** Black and white stay what programs take them for: the ends of the scale, whichever lies behind the text. */
const SCALE = { light: ["#1f1b17", "#8b857c", "#b5afa5"], dark: ["#2c2925", "#cfcac2", "#f3f0ea"] } as const;

export function buildTerminalTheme(): ITheme {
  const probe = document.body.appendChild(document.createElement("span"));
  const named = Object.entries(COLORS).map(([name, variable]) => {
    probe.style.color = `hsl(var(${variable}))`;
    return [name, hexOf(getComputedStyle(probe).color)];
  });
  probe.remove();
  const isDark = document.documentElement.classList.contains("dark");
  const [black, white, brightWhite] = SCALE[isDark ? "dark" : "light"];
  return { ...Object.fromEntries(named), black, white, brightWhite };
}

/** The screen takes no other form; a colour that lets others through keeps doing so. */
function hexOf(color: string): string {
  const [red = 0, green = 0, blue = 0, alpha = 1] = (color.match(/[\d.]+/g) ?? []).map(Number);
  const parts = [red, green, blue, alpha * 255];
  return `#${parts.map((part) => Math.round(part).toString(16).padStart(2, "0")).join("")}`;
}

const FONT_SIZE = 13;

/** The size of letters in pixels, as large as the person wants all text. */
export function terminalFontSize(): number {
  const scale = parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--text-scale"));
  return Math.round(FONT_SIZE * (scale || 1));
}

/** Tells when light, dark, the accent or the size of text change. */
export function onThemeChange(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: ["class", "style", "data-text-size"] });
  return () => observer.disconnect();
}
