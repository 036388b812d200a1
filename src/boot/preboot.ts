import type { COLOR_SCHEMES } from "#src/ui/colorSchemes.ts";

type AccentTable = Record<string, (typeof COLOR_SCHEMES)[keyof typeof COLOR_SCHEMES]>;

/**
 * Puts the stored look on the document before the first paint. The build writes this function's own text into
 * the page's head, where no module exists yet: it may use nothing but its arguments and the browser.
 */
export function applyStoredLook(accents: AccentTable, defaultScheme: string): void {
  const record = readRecord();
  const theme = ["system", "light", "dark"].includes(record.theme as string) ? record.theme : "system";
  const isDark =
    theme === "dark" || (theme === "system" && matchMedia("(prefers-color-scheme: dark)").matches);
  const stored = record.colorScheme as string;
  const scheme = Object.hasOwn(accents, stored) ? stored : defaultScheme;
  const accent = accents[scheme]![isDark ? "dark" : "light"];

  const root = document.documentElement;
  root.classList.toggle("dark", isDark);
  root.setAttribute("data-color-scheme", scheme);
  for (const property of ["--primary", "--accent", "--ring"]) root.style.setProperty(property, accent);
  if (["small", "large"].includes(record.uiFontSize as string))
    root.setAttribute("data-text-size", record.uiFontSize as string);
  if (record.sidebarTheme === "forest") root.setAttribute("data-sidebar-theme", "forest");

  function readRecord(): Record<string, unknown> {
    for (const key of ["norvane-prefs-ui", "norvane-ui-store"]) {
      try {
        const stored = JSON.parse(localStorage.getItem(key) ?? "null");
        const fields = stored.state || stored;
        if (typeof fields === "object") return fields;
      } catch {
        // missing or broken: the older key may hold a record
      }
    }
    return {};
  }
}

/** What the boot screen says, and the name of the window. */
export interface BootTexts {
  title: string;
  starting: string;
  failed: string;
  reload: string;
  exportLog: string;
}

declare global {
  interface Window {
    /** The texts of the start, in the language in which this page begins. */
    __norvaneBootTexts?: BootTexts;
  }
}

/**
 * Lets the boot screen speak the user's language before any module has loaded. As above, this function's own text
 * is written into the page, after the boot screen.
 */
export function applyStoredLanguage(
  texts: Record<string, BootTexts>,
  tags: readonly (readonly [start: string, language: string])[],
  defaultLanguage: string,
): void {
  const wanted = window.__norvaneEnvironment?.BUILD_UI_LANGUAGE || readPreference();
  const offered = wanted === "system" ? navigator.languages : [wanted];
  const found = offered
    .map((tag) => tags.find(([start]) => tag.toLowerCase().startsWith(start))?.[1])
    .find(Boolean);
  const language = found ?? defaultLanguage;
  const own = texts[language]!;

  window.__norvaneBootTexts = own;
  document.documentElement.lang = language;
  document.title = own.title;
  document.querySelector(".boot-screen h1")!.textContent = own.starting;

  function readPreference(): string {
    try {
      return localStorage.getItem("norvane-prefs-language") ?? "system";
    } catch {
      return "system";
    }
  }
}
