import type { Plugin } from "vite";

/**
 * By its place among its neighbours an element decides how everything within it looks, or how whatever comes next does:
 * ":last-child > *", "* + *". Each menu, dialog and tooltip puts something before and behind the whole window, which the
 * browser then styles anew.
 */
const COSTLY = [
  /:(?:first|last|only|nth)-(?:last-)?(?:child|of-type)[^{},]*[\s>]\*[^{}]*/,
  /[^{},]*[+~]\s*\*[^{}]*/,
];

/** Refuses styles that would slow down every menu. */
export function selectors(): Plugin {
  return {
    name: "norvane-selectors",
    apply: "build",
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) {
        if (file.type !== "asset" || !file.fileName.endsWith(".css")) continue;
        const styles = String(file.source).replaceAll(/\\./g, "-");
        for (const costly of COSTLY) {
          const found = costly.exec(styles);
          if (found)
            this.error(
              `"${found[0]}" has the browser style the whole window anew whenever a menu opens. ` +
                "Let the elements within inherit it, name them by a class, or write :where(:not(:first-child)).",
            );
        }
      }
    },
  };
}
