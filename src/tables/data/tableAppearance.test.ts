/*
 * Checks how stored font settings are brought into range, turned into style variables, and taken
 * over from older storage.
 */
import { beforeEach, expect, test } from "vitest";
import { normalizeTableAppearance, readLegacyTableFontPrefs, tableFontVariables } from "./tableAppearance.ts";

// Storage is shared between the tests here.
beforeEach(() => localStorage.clear());

// Size "14" becomes a number and "bold" becomes "semibold"; unknown values fall back to the
// defaults.
test.each([
  [
    { style: "serif", weight: "bold", size: "14" },
    { style: "serif", weight: "semibold", size: 14 },
  ],
  [
    { style: "comic", weight: "heavy", size: 15 },
    { style: "system", weight: "regular", size: 12 },
  ],
])("of %j the table shows what it offers", (stored, expected) => {
  expect(normalizeTableAppearance(stored)).toEqual(expected);
});

test("headers are heavier than cells, up to a limit", () => {
  const weights = (["thin", "semibold"] as const).map(
    (weight) => tableFontVariables({ style: "system", weight, size: 12 })["--table-header-font-weight"],
  );
  expect(weights).toEqual([500, 700]);
});

test("what an older version has kept counts for tables without a font of their own", () => {
  // Broken JSON under one key must not keep the other from being read.
  localStorage.setItem("norvane-prefs-ui", "{");
  localStorage.setItem("norvane-ui-store", JSON.stringify({ tableFontSize: 16 }));
  expect(readLegacyTableFontPrefs()).toEqual({ style: "system", weight: "regular", size: 16 });
});
