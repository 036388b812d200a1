import type { Plugin } from "vite";

/**
 * By its place among its neighbours an element decides how everything within it looks, or how whatever comes next does:
 * ":last-child > *", "* + *". Each menu, dialog and tooltip puts something before and behind the whole window, which the
 * browser then styles anew. By "p + p" it does so with every paragraph beside whatever comes or goes, as a tab does.
 */
const COSTLY = [
  /:(?:first|last|only|nth)-(?:last-)?(?:child|of-type)[^{},]*[\s>]\*[^{}]*/,
  /[^{},]*[+~]\s*\*[^{}]*/,
  /(?<=[\s>(,&}])[a-z][a-z\d]*\s*[+~]\s*[a-z][^{}]*/,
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
              `"${found[0]}" has the browser style much of the window anew whenever a menu or tab comes or goes. ` +
                "Let the elements within inherit it, name them by a class, or write :where(:not(:first-child)).",
            );
        }
      }
    },
  };
}
