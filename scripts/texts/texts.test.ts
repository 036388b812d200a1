/*
 * Feeds small handmade inputs to the tools that find, merge, check and correct texts, and compares
 * what comes back. The snippets in `LOOKUPS` go through `findLookups` with `IMPORTS` in front; the
 * other tests bring their own sheets, entries or lines. No test changes what another one reads, so
 * their order is free. Where two tools work in a row, as `corrected` and `withSeed` do, the result
 * of the first goes straight into the second.
 */
import { createInstance } from "i18next";
import { expect, test } from "vitest";
import { catalogOf } from "./catalogs.ts";
import { corrected } from "./fixed.ts";
import { escapeText, parseLines } from "./lines.ts";
import { unknownLabels } from "./labels.ts";
import { findLookups } from "./lookups.ts";
import { faultsOf, withTypography } from "./rules.ts";
import { withSeed } from "./seeds.ts";
import type { Language } from "./sheets.ts";

/**
 * Pairs of a snippet and the lookups expected of it, as "namespaces:key". "|" joins several
 * namespaces, "*" stands for a part of the key that the types leave open, and an empty list means
 * that nothing may be found. Keep each list in alphabetical order, since the found ones are sorted
 * before they are compared.
 */
const LOOKUPS = [
  [`const { t } = useTranslation("auth"); t("login", "登录")`, ["auth:login"]],
  [`const { t } = useTranslation(); t("close")`, ["common:close"]],
  [
    `const { t } = useTranslation(["organization", "sidebar"]); t("untitled")`,
    ["organization|sidebar:untitled"],
  ],
  [
    `const { t: say } = useTranslation("auth"); say("common:close"); say("save", { ns: "space" })`,
    ["common:close", "space:save"],
  ],
  [`i18n.getFixedT("de-DE", "space")("retry"); i18n.t("common:error")`, ["common:error", "space:retry"]],
  [`declare function f(t: TFunction<"space">): void; const g: typeof f = (t) => t("open")`, ["space:open"]],
  // keys that the compiler knows
  [
    "function f(t: TFunction<'auth'>, mode: 'in' | 'up') { t(`title.${mode}`) }",
    ["auth:title.in", "auth:title.up"],
  ],
  [
    `const LABELS = { on: "stop", off: "start" } as const;
     const f = (t: TFunction<"chat">, key: keyof typeof LABELS) => t(LABELS[key])`,
    ["chat:start", "chat:stop"],
  ],
  [`const f = (t: TFunction<"chat">, own?: "own") => t(own || "other")`, ["chat:other", "chat:own"]],
  [
    `const f = (t: TFunction<"chat">, code: string) => t([\`errors.\${code}\`, "errors.other"])`,
    ["chat:errors.*", "chat:errors.other"],
  ],
  // keys that the compiler doesn't know
  [`const f = (t: TFunction<"chat">, key: string) => t(key)`, ["chat:*"]],
  ["const f = (t: TFunction<'chat'>, code: string) => t(`errors.${code}`)", ["chat:errors.*"]],
  // keys that travel on their own
  [`const card = { title: "chat:card.title", event: "pages:opened" }`, ["chat:card.title"]],
  [`const tell = (key: TextKey, text: string) => {}; tell("space:retry", "重试")`, ["space:retry"]],
  ["const f = (way: 'in' | 'out'): TextKey => `space:way.${way}`", ["space:way.in", "space:way.out"]],
  ["const file = (id: string) => `chat:draft.${id}`", []],
  [`const t = useKitTexts(); t("common.close")`, []],
] as const;

/**
 * Stands before every snippet, whether it uses all of these names or not. The line break at the
 * end keeps the snippet off the last import's line.
 */
const IMPORTS = `
  import type { TFunction } from "i18next";
  import { useTranslation } from "react-i18next";
  import type { TextKey } from "#src/locales/textKey.ts";
  import i18n from "#src/services/i18n.ts";
  import { useKitTexts } from "#src/ui/kitTexts.ts";\n`;

// the compiler reads all pages for this, which takes a busy machine a while
test("finds the texts that code looks up, in whatever form it names them", { timeout: 60_000 }, () => {
  // The number gives each snippet a file name of its own, by which its lookups are told apart
  // later.
  const planted = LOOKUPS.map(([source], at) => [`src/planted/${at + 10}.ts`, IMPORTS + source]);
  // A place begins with its file, up to the first colon. Lookups from files other than the planted
  // ones form groups that nobody asks for below.
  const found = Map.groupBy(findLookups(Object.fromEntries(planted)), ({ place }) => place.split(":")[0]);
  // Rebuilds the whole table from what was found, so that a failure shows the snippet beside its
  // keys. A key found twice would also fail.
  expect(
    planted.map(([name], at) => [
      LOOKUPS[at]![0],
      (found.get(name) ?? []).map(({ namespaces, key }) => `${namespaces.join("|")}:${key}`).toSorted(),
    ]),
  ).toEqual(LOOKUPS);
});

test("a text and a group may share a name", async () => {
  // "types.invitation" is a text and also the beginning of another key. In a plainly nested object
  // it would have to be a string and an object at once.
  const entries = {
    "types.invitation": { "en-US": "Invitation" },
    "types.invitation.cancelled": { "en-US": "Cancelled" },
    "types.run.failed": { "en-US": "Failed" },
  };
  const catalog = catalogOf([{ namespace: "auth", entries }], "en-US");
  const i18n = createInstance();
  await i18n.init({ lng: "en", resources: { en: { translation: catalog } } });
  // Asks i18next itself, so the catalog may have any shape in which these keys are found.
  expect(Object.keys(entries).map((key) => i18n.t(key))).toEqual(["Invitation", "Cancelled", "Failed"]);
});

test("a language shows another's words until it has its own, and its own plural forms", () => {
  const entries = {
    open: { "zh-CN": "打开", "en-US": "Open" },
    close: { "zh-CN": "关闭" },
    files_one: { "zh-CN": "{{count}} 个", "en-US": "One file", "fr-FR": "Un fichier" },
    files_other: { "zh-CN": "{{count}} 个", "en-US": "{{count}} files", "fr-FR": "{{count}} fichiers" },
  };
  const inLanguage = (language: Language) => catalogOf([{ namespace: "auth", entries }], language);
  // Chinese has only the plural form "other", so `files_one` drops out although the sheet has it.
  expect(inLanguage("zh-TW")).toEqual({ open: "打开", close: "关闭", files_other: "{{count}} 个" });
  // French lacks `open` and takes the English text; `close` has no English either and falls
  // through to Chinese. French also has the plural form "many", which the sheet doesn't list: it
  // gets the text of `files_other`.
  expect(inLanguage("fr-FR")).toEqual({
    open: "Open",
    close: "关闭",
    files_one: "Un fichier",
    files_many: "{{count}} fichiers",
    files_other: "{{count}} fichiers",
  });
});

test("a given text takes the place of what the code brought along, unless it was corrected", () => {
  const given = { "en-US": "Kiosk", "fr-FR": "Borne" };
  // The correction replaces only the French text: "Borne" becomes "Terminal", while "Kiosk" passes
  // through.
  const fixed = corrected("terminal", { title: given }, { "fr-FR": { "terminal:title": "Terminal" } });
  const before = { note: "tab", "zh-CN": "终端", "en-US": "Console" };
  // The given "Kiosk" wins over "Console", the Chinese text stays because nothing was given for
  // it, and the older note "tab" outlasts the seed's. `toMatchObject` lets the result carry its
  // `placeholders` as well.
  expect(withSeed(before, { texts: given, note: "name of the app" }, fixed["title"])).toMatchObject({
    note: "tab",
    "zh-CN": "终端",
    "en-US": "Kiosk",
    "fr-FR": "Terminal",
  });
});

test("a written line gives its text back to the character", () => {
  // Each is awkward in a line format: spaces at the ends, a line break within the text, or the
  // same " = " that parts key and text.
  const texts = ["I agree to the ", " and ", "", "Delete?\nThis can't be undone.", "a = b"];
  const lines = texts.map((text, at) => `t${at} = ${escapeText(text)}`);
  // The "@" line supplies the front of every id, as in "auth:terms.t0". The remark and the key
  // with nothing after its "=" must leave no entry, and the line ends are those of Windows.
  expect(parseLines(["@auth:terms", "# remark", "later =", ...lines].join("\r\n"))).toEqual(
    texts.map((text, at) => ({ id: `auth:terms.t${at}`, text, isFreeOfTerms: false })),
  );
});

test.each([
  ["de-DE", "", "empty"],
  ["de-DE", "{{count}} 个", "Chinese"],
  ["ja-JP", "{{cuont}} 件", "placeholders"],
  ["en-US", "<b>{{count}}</b>", "markup"],
] as const)("refuses %s “%s”", (language, text, reason) => {
  const faults = faultsOf("auth:x", language, text, { placeholders: ["count"] });
  // Looks for the reason among all faults, so a text may break further rules too.
  expect(faults.join()).toContain(reason);
});

test("French gets its no-break spaces from plain ones", () => {
  const text = withTypography("fr-FR", "Supprimer « {{name}} » ?");
  // Three spaces change: the two inside the quotation marks and the one before "?". The one after
  // "Supprimer" stays plain.
  expect(text).toBe("Supprimer «\u00a0{{name}}\u00a0»\u00a0?");
});

test("names a button that a text sends people to, but that is called otherwise", async () => {
  const sheet = {
    file: "runs.json",
    namespace: "runs",
    entries: {
      again: { "de-DE": "Neu starten", "en-US": "Run again" },
      unused: { "de-DE": "Erneut ausführen" },
      hint: { "de-DE": "Klicken Sie auf „Erneut ausführen“", "en-US": "Press “Tasks → Run again…”" },
      tasks: { "en-US": "Tasks" },
    },
  };
  // `unused` isn't looked up, so its "Erneut ausführen" doesn't count as a label, and the button
  // that `hint` means is called "Neu starten".
  const lookups = ["again", "hint", "tasks"].map((key) => ({ place: "", namespaces: ["runs"], key }));
  // Exactly one complaint: the English hint passes, as "Tasks" and "Run again" are both labels,
  // despite the arrow and the ellipsis.
  expect(await unknownLabels([sheet], lookups)).toEqual([
    expect.stringContaining('runs:hint  de-DE  names "Erneut ausführen"'),
  ]);
});
