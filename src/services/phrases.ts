import i18n from "./i18n.ts";

/** A label with its value, as "Role: Editor", with the colon of the interface's language. */
export const labelled = (label: string, value: string): string =>
  i18n.t("common:labelled", "{{label}}：{{value}}", { label, value });

/** Sentences one after another: the full stops of Chinese and Japanese take no blank. */
export const inSentences = (...sentences: readonly (string | false | null | undefined)[]): string =>
  sentences
    .filter(Boolean)
    .join(" ")
    .replace(/([。！？]) /g, "$1");

/** Several names in one line. */
export const listed = (names: readonly string[]): string => names.join(i18n.t("common:comma", "、"));
