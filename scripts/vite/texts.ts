import { sep } from "node:path";
import type { Plugin } from "vite";
import { readCatalog } from "../texts/catalogs.ts";
import { isLanguage, LANGUAGES, readNamespaces, SOURCE } from "../texts/sheets.ts";

/** The module that src/locales/catalogs.ts imports, and what stands before the name of one catalog. */
const INDEX = "virtual:texts";
const CATALOG = `${INDEX}/`;
/** Marks modules that are no files. */
const RESOLVED = "\0";

/** Makes the catalogs of texts out of the sheets that people write, whenever a page or a test asks for one. */
export function texts(): Plugin {
  return {
    name: "norvane-texts",
    resolveId: (id) => (id === INDEX || id.startsWith(CATALOG) ? RESOLVED + id : undefined),
    load(id) {
      if (id === RESOLVED + INDEX) return indexModule();
      if (!id.startsWith(RESOLVED + CATALOG)) return undefined;
      const [language, namespace = ""] = id.slice((RESOLVED + CATALOG).length).split("/");
      if (!isLanguage(language)) throw new Error(`There are no texts in "${language}".`);
      return `export default ${JSON.stringify(readCatalog(language, namespace))}`;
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

function indexModule(): string {
  const names = LANGUAGES.flatMap((language) => readNamespaces().map((name) => `${language}/${name}`));
  return `export const catalogs = {${names.map((name) => `"${name}": () => import("${CATALOG}${name}")`).join()}}`;
}
