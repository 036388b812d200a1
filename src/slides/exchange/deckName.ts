import i18n from "#src/services/i18n.ts";

/** What a deck is called in files, also when nobody has named it. */
export const deckName = (name: string): string => name || i18n.t("kivslide:untitled", "未命名演示文稿");
