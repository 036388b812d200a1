import { afterEach, expect, test } from "vitest";
import { getSmartsheetUiLocale, type KitTextKey, setKitLanguage, smartsheetUiT } from "./kitTexts.ts";

afterEach(() => setKitLanguage("zh-CN"));

test("texts follow the language, and fall back to English and then to the key", () => {
  expect(getSmartsheetUiLocale()).toBe("zh-CN");
  expect(smartsheetUiT("common.cancel")).toBe("取消");
  setKitLanguage("de-DE");
  expect(smartsheetUiT("common.cancel")).toBe("Abbrechen");
  setKitLanguage("pt-BR");
  expect(smartsheetUiT("common.cancel")).toBe("Cancel");
  expect(smartsheetUiT("no.such.key" as KitTextKey)).toBe("no.such.key");
});

test("parameters fill placeholders; an absent one leaves nothing behind", () => {
  expect(smartsheetUiT("organizationDialog.charCount", { count: 3, max: 100 })).toBe("3/100");
  expect(smartsheetUiT("organizationDialog.charCount", { max: 100 })).toBe("/100");
  expect(smartsheetUiT("organizationDialog.charCount")).toBe("{{count}}/{{max}}");
  expect(smartsheetUiT("panelError.title", { name: "$& {{name}}" })).toBe("「$& {{name}}」出错了");
});

test("every translation uses the same placeholders as the original", async () => {
  const tables = import.meta.glob<Record<string, string>>("./texts/*.ts", { eager: true, import: "default" });
  const original = tables["./texts/zh-CN.ts"]!;
  const placeholders = (text: string) => (text.match(/\{\{\w+\}\}/g) ?? []).sort();
  for (const [file, table] of Object.entries(tables))
    for (const [key, text] of Object.entries(table))
      expect(placeholders(text), `${file} ${key}`).toEqual(placeholders(original[key]!));
});
