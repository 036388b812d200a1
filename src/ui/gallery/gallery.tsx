/*
 * Draws a page of example sections beside a navigation, with controls for theme, language and
 * accent above them. Each choice lives in useChoice, which starts from the address and writes
 * changes back to it, so a reload shows the same page. An effect carries theme, accent and
 * language over to the document element and i18n. The main area is keyed by the current locale, so
 * a change of locale mounts the examples again and their local state starts over.
 */
import { type ComponentType, useEffect, useState } from "react";
import i18n, { SUPPORTED_LANGUAGES } from "#src/services/i18n.ts";
import { COLOR_SCHEMES, type ColorSchemeId, DEFAULT_COLOR_SCHEME } from "../colorSchemes.ts";
import { getSmartsheetUiLocale, useKitTexts } from "../kitTexts.ts";
import { SegmentedControl } from "../segmented.tsx";
import { Select } from "../select.tsx";
import { ToastHost } from "../toast.tsx";
import { TooltipProvider } from "../tooltip.tsx";
import { Doors } from "./doors.tsx";

/**
 * Every control in its states, and a guide to the file that it comes from: `npx vite`, then /gallery.html. A section is
 * a file in sections/ with a `title` and a default component. The address keeps the choices:
 * /gallery.html?theme=dark&language=de-DE&section=Buttons
 */

interface Section {
  title: string;
  default: ComponentType;
}

/**
 * The eager glob loads the modules at start, so a new file in the folder shows up without being
 * registered here. Titles serve as React keys and as the value in the address, so no two sections
 * may share one.
 */
const sections = Object.values(import.meta.glob<Section>("./sections/*.tsx", { eager: true })).sort((a, b) =>
  a.title.localeCompare(b.title),
);

/**
 * The page's entry point falls back to the same constant before the first drawing. With two
 * different defaults, the effect in Gallery would switch the language right after that drawing and
 * mount the examples again.
 */
export const GALLERY_LANGUAGE = "en-US";

/**
 * Lies outside sections/, so the glob does not find it. It appears only when chosen by its title,
 * not among all sections.
 */
const guide: Section = { title: "What is where", default: Doors };

export function Gallery() {
  useKitTexts();
  const [theme, setTheme] = useChoice("theme", "light");
  const [language, setLanguage] = useChoice("language", GALLERY_LANGUAGE);
  const [accent, setAccent] = useChoice("accent", DEFAULT_COLOR_SCHEME);
  const [wanted, setWanted] = useChoice("section", "");

  // Only "dark" turns the class on, so any other theme in the address looks light.
  useEffect(() => {
    document.documentElement.classList.toggle("dark", theme === "dark");
    document.documentElement.dataset.colorScheme = accent;
    // the stored look, which was set before this page had loaded
    document.documentElement.removeAttribute("style");
    // the kit's own texts follow
    void i18n.changeLanguage(language);
  }, [theme, accent, language]);

  // An empty choice means all sections; a title that matches none leaves the main area empty.
  const shown = wanted ? [guide, ...sections].filter((section) => section.title === wanted) : sections;
  return (
    <TooltipProvider>
      <div className="flex h-full">
        <nav aria-label="Sections" className="flex w-48 shrink-0 flex-col gap-0.5 overflow-y-auto p-2">
          <h1 className="px-2 py-1 text-lg font-semibold">Controls</h1>
          {[guide.title, "", ...sections.map((section) => section.title)].map((title) => (
            <button
              key={title}
              type="button"
              aria-current={title === wanted}
              onClick={() => setWanted(title)}
              className="rounded-control px-2 py-1 text-left hover:bg-hover aria-[current=true]:bg-selected"
            >
              {title || "All sections"}
            </button>
          ))}
        </nav>
        <div className="flex min-w-0 flex-1 flex-col bg-surface">
          <header className="flex items-center gap-3 border-b border-line px-6 py-2">
            <SegmentedControl
              aria-label="Theme"
              value={theme}
              onValueChange={setTheme}
              options={[
                { value: "light", label: "Light" },
                { value: "dark", label: "Dark" },
              ]}
            />
            <Select
              aria-label="Language"
              value={language}
              onValueChange={setLanguage}
              options={SUPPORTED_LANGUAGES.map((value) => ({ value, label: value }))}
            />
            <Select
              aria-label="Accent"
              value={accent}
              onValueChange={setAccent}
              options={(Object.keys(COLOR_SCHEMES) as ColorSchemeId[]).map((value) => ({
                value,
                label: value,
              }))}
            />
          </header>
          {/* drawn afresh in another language: not every example asks for its texts again */}
          <main
            key={getSmartsheetUiLocale()}
            className="flex flex-1 flex-col gap-10 overflow-y-auto px-6 py-6"
          >
            {shown.map(({ title, default: Content }) => (
              <section key={title} aria-label={title}>
                <h2 className="mb-4 text-lg font-semibold">{title}</h2>
                <Content />
              </section>
            ))}
          </main>
        </div>
      </div>
      <ToastHost />
    </TooltipProvider>
  );
}

/**
 * State that is mirrored in one query parameter. The address is read once, on mount, so later
 * changes to it from elsewhere are not picked up.
 */
function useChoice(name: string, initial: string) {
  const [value, setValue] = useState(() => new URLSearchParams(location.search).get(name) ?? initial);
  const choose = (next: string) => {
    // Read again on each call, not kept from the first drawing: the other choices may have changed
    // the address since, and their parameters must survive.
    const query = new URLSearchParams(location.search);
    // An empty value removes the parameter, so a reload falls back to the initial value.
    if (next) query.set(name, next);
    else query.delete(name);
    // Replaces the entry, so choices neither reload the page nor pile up behind the Back button.
    history.replaceState(null, "", `?${query}`);
    setValue(next);
  };
  return [value, choose] as const;
}
