import { createInstance } from "i18next";
import { expect, test } from "vitest";
import { catalogOf } from "./catalogs.ts";
import { escapeText, parseLines } from "./lines.ts";
import { lookupsIn } from "./lookups.ts";
import { faultsOf, withTypography } from "./rules.ts";

test.each([
  [`const { t } = useTranslation("auth"); t("login", "登录")`, ["auth:login"]],
  [`const { t } = useTranslation(); t("close")`, ["common:close"]],
  [
    `const { t } = useTranslation(["organization", "sidebar"]); t("untitled")`,
    ["organization|sidebar:untitled"],
  ],
  [
    `const { t } = useTranslation("auth"); t("common:close"); t("save", { ns: "space" })`,
    ["common:close", "space:save"],
  ],
  ["const { t } = useTranslation('auth'); t(`dialog.title.${mode}`)", ["auth:dialog.title.*"]],
  [`const { t } = useTranslation("auth"); t(busy ? "saving" : "save")`, ["auth:saving", "auth:save"]],
  [`i18n.t("common:errors.unknownError")`, ["common:errors.unknownError"]],
  [
    `const app = { labelKey: "organization:search.code", event: "space:opened" }`,
    ["organization:search.code"],
  ],
  [`const t = useKitTexts(); t("common.close")`, []],
  [
    `function A() { const { t: say } = useTranslation("auth"); return () => say("login"); }
     function B() { const { t } = useTranslation("space"); return <b title={t("retry")} />; }`,
    ["auth:login", "space:retry"],
  ],
])("finds the texts that %s looks up", (source, expected) => {
  const found = lookupsIn("Screen.tsx", source);
  expect(found.map(({ namespaces, key }) => `${namespaces.join("|")}:${key}`)).toEqual(expected);
});

test("a text and a group may share a name", async () => {
  const entries = {
    "types.invitation": { "en-US": "Invitation" },
    "types.invitation.cancelled": { "en-US": "Cancelled" },
    "types.run.failed": { "en-US": "Failed" },
  };
  const catalog = catalogOf([{ namespace: "auth", entries }], "en-US");
  const i18n = createInstance();
  await i18n.init({ lng: "en", resources: { en: { translation: catalog } } });
  expect(Object.keys(entries).map((key) => i18n.t(key))).toEqual(["Invitation", "Cancelled", "Failed"]);
});

test("a written line gives its text back to the character", () => {
  const texts = ["I agree to the ", " and ", "", "Delete?\nThis can't be undone.", "a = b"];
  const lines = texts.map((text, at) => `t${at} = ${escapeText(text)}`);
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
  expect(faults.join()).toContain(reason);
});

test("French gets its no-break spaces from plain ones", () => {
  const text = withTypography("fr-FR", "Supprimer « {{name}} » ?");
  expect(text).toBe("Supprimer «\u00a0{{name}}\u00a0»\u00a0?");
  expect(faultsOf("auth:x", "fr-FR", text, { placeholders: ["name"] })).toEqual([]);
});
