import { expect, test, vi } from "vitest";
import { loadCatalog } from "#src/locales/catalogs.ts";
import i18n, { changeUiLanguage, normalizeUiLanguage } from "./i18n.ts";
import { startLanguage } from "./uiLanguage.ts";

vi.mock("#src/locales/catalogs.ts", () => {
  const catalogs: Record<string, object> = {
    "zh-CN/common": { close: "关闭" },
    "zh-TW/common": { close: "關閉" },
    "ja-JP/common": { close: "閉じる" },
    "ko-KR/common": { remove: "“{{name}}”을(를) 제거" },
    "zh-CN/settings": { title: "设置" },
  };
  return {
    CATALOG_NAMESPACES: ["common", "settings"],
    loadCatalog: vi.fn(
      async (language: string, namespace: string) => catalogs[`${language}/${namespace}`] ?? null,
    ),
  };
});

test.each([
  ["zh-HK", "zh-TW"],
  ["zh-Hant-MO", "zh-TW"],
  ["ZH-TW", "zh-TW"],
  ["zh", "zh-CN"],
  ["en-GB", "en-US"],
  ["pt-BR", undefined],
  ["system", undefined],
  ["", undefined],
])("the language tag %j means %s", (tag, language) => {
  expect(normalizeUiLanguage(tag)).toBe(language);
});

test("a page starts in the chosen language, the computer's or Chinese", () => {
  vi.spyOn(navigator, "languages", "get").mockReturnValue(["pt-BR", "ko"]);
  const startWith = (stored: string) => {
    localStorage.setItem("norvane-prefs-language", stored);
    return startLanguage();
  };
  expect(["fr-FR", "system", "nonsense", ""].map(startWith)).toEqual(["fr-FR", "ko-KR", "zh-CN", "zh-CN"]);
});

test("a language takes along everything that speaks it", async () => {
  const setLocale = vi.fn(async () => {});
  window.Norvane = { contextMenu: { setLocale } };
  expect(i18n.t("close")).toBe("关闭");

  await changeUiLanguage("ja-JP");
  expect(["close", "nowhere"].map((key) => i18n.t(key, "默认"))).toEqual(["閉じる", "默认"]);
  expect(document.documentElement.lang).toBe("ja-JP");
  expect(setLocale).toHaveBeenLastCalledWith("ja-JP");

  await changeUiLanguage("ko-KR");
  expect(i18n.t("remove", { name: "회의" })).toBe("“회의”를 제거");

  await changeUiLanguage("zh-TW");
  expect(i18n.t("close")).toBe("關閉");
  await changeUiLanguage("zh-CN");
});

test("only the first screen's texts are loaded at first; others arrive when one is asked for, or the host is back", async () => {
  vi.useFakeTimers();
  expect(vi.mocked(loadCatalog).mock.calls.map(([, namespace]) => namespace)).not.toContain("settings");
  vi.mocked(loadCatalog).mockRejectedValueOnce(new TypeError("Failed to fetch dynamically imported module"));
  const arrived = new Promise((resolve) => i18n.on("textsLoaded", resolve));
  expect(i18n.t("settings:title", "默认")).toBe("默认");
  await vi.runAllTimersAsync();
  await arrived;
  expect(i18n.t("settings:title", "默认")).toBe("设置");
  vi.useRealTimers();
});
