import { getCurrentLanguage } from "./i18n.ts";

let collator = new Intl.Collator(undefined, { numeric: true });
let language = "";

/** Compares names in the order in which people look for them in the window's language, numbers by their value. */
export function compareNames(one: string, other: string): number {
  if (language !== getCurrentLanguage()) {
    language = getCurrentLanguage();
    collator = new Intl.Collator(language, { numeric: true });
  }
  return collator.compare(one, other);
}
