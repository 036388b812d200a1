import { sep } from "node:path";
import type { Plugin } from "vite";
import { partOf } from "../../src/locales/languages.ts";
import { readCatalog } from "../texts/catalogs.ts";
import { isLanguage, type Language, LANGUAGES, readNamespaces, SOURCE } from "../texts/sheets.ts";

/** The module that src/locales/catalogs.ts imports, and what stands before the name of one file of texts. */
const INDEX = "virtual:texts";
const PART = `${INDEX}/`;
/** Marks modules that are no files. */
const RESOLVED = "\0";

/** Of each namespace the groups that a small page shows. */
export type ShownTexts = Readonly<Record<string, readonly string[]>>;

/** Makes the catalogs of texts out of the sheets that people write, whenever a page or a test asks for one. */
export function texts(shown?: ShownTexts): Plugin {
  const read = (language: Language, namespace: string) => {
    const catalog = readCatalog(language, namespace);
    const groups = shown?.[namespace];
    return groups ? Object.fromEntries(groups.map((group) => [group, catalog[group] ?? {}])) : catalog;
  };
  const namespaces = () => readNamespaces().filter((name) => !shown || name in shown);
  return {
    name: "norvane-texts",
    resolveId: (id) => (id === INDEX || id.startsWith(PART) ? RESOLVED + id : undefined),
    load(id) {
      if (id === RESOLVED + INDEX) return indexModule(namespaces());
      if (!id.startsWith(RESOLVED + PART)) return undefined;
      const [language, part] = id.slice((RESOLVED + PART).length).split("/");
      if (!isLanguage(language)) throw new Error(`There are no texts in "${language}".`);
      const names = namespaces().filter((name) => partOf(name) === part);
      const catalogs = Object.fromEntries(names.map((name) => [name, read(language, name)]));
      // browsers read this several times faster than the same as code
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(catalogs))})`;
    },
    configureServer(server) {
      server.watcher.add(SOURCE);
      server.watcher.on("all", (_event, file) => {
        if (!file.startsWith(SOURCE + sep)) return;
        for (const [id, module] of server.moduleGraph.idToModuleMap)
          if (id.startsWith(RESOLVED + INDEX)) server.moduleGraph.invalidateModule(module);
        server.ws.send({ type: "full-reload" });
      });
    },
  };
}

function indexModule(namespaces: readonly string[]): string {
  const parts = LANGUAGES.flatMap((language) =>
    ["first", "signedIn", "later"].map((part) => `${language}/${part}`),
  );
  return (
    `export const namespaces = ${JSON.stringify(namespaces)};` +
    `export const catalogs = {${parts.map((part) => `"${part}": () => import("${PART}${part}")`).join()}}`
  );
}
