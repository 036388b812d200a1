import { beforeEach, expect, test, vi } from "vitest";
import { COLOR_SCHEMES } from "#src/ui/colorSchemes.ts";
import { applyStoredLook } from "./preboot.ts";
import { applyStoredTheme } from "./start/storedTheme.ts";

const root = document.documentElement;
const record = (fields: object) => JSON.stringify({ state: fields, version: 0 });

beforeEach(() => {
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  root.removeAttribute("class");
  root.removeAttribute("style");
  root.removeAttribute("data-text-size");
});

test.each([
  ["nothing stored", {}, "orange", false],
  [
    "a stored look",
    { "norvane-prefs-ui": record({ theme: "dark", colorScheme: "teal", uiFontSize: "large" }) },
    "teal",
    true,
  ],
  ["a bare record", { "norvane-prefs-ui": '{"theme":"dark"}' }, "orange", true],
  [
    "a broken record before a whole one",
    { "norvane-prefs-ui": "{", "norvane-ui-store": record({ theme: "dark" }) },
    "orange",
    true,
  ],
  [
    "a scheme that is none of ours",
    { "norvane-prefs-ui": record({ colorScheme: "toString" }) },
    "orange",
    false,
  ],
])("%s gives the first paint its look", (_case, stored, scheme, isDark) => {
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  applyStoredLook(COLOR_SCHEMES, "orange");
  expect(root.classList.contains("dark")).toBe(isDark);
  expect(root.getAttribute("data-color-scheme")).toBe(scheme);
  expect(root.dataset["textSize"]).toBe(scheme === "teal" ? "large" : undefined);
  const accent = COLOR_SCHEMES[scheme as "orange"][isDark ? "dark" : "light"];
  expect(root.style.getPropertyValue("--primary")).toBe(accent);
});

test("the entry falls back to the older record when the newer one has no known theme", () => {
  localStorage.setItem("norvane-prefs-ui", record({ theme: "blue" }));
  localStorage.setItem("norvane-ui-store", record({ theme: "dark" }));
  applyStoredLook(COLOR_SCHEMES, "orange");
  expect(root.classList.contains("dark")).toBe(false);
  applyStoredTheme();
  expect(root.classList.contains("dark")).toBe(true);
});
