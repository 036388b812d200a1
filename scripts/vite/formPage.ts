import { pathToFileURL } from "node:url";
import { gzipSync } from "node:zlib";
import { normalizePath, type Plugin, type Rolldown } from "vite";
import { addLonePage } from "./lonePage.ts";
import { type ShownTexts, texts } from "./texts.ts";

const PAGE = "form.html";

/** All that the page of a form says. Each language would weigh as much as the page itself. */
const TEXTS: ShownTexts = {
  common: ["errors", "apiErrors"],
  record: ["form"],
  table: ["cell", "members", "select", "validation"],
  view: ["form"],
};

/** The groups of the kit's own texts that its controls need. */
const KIT_TEXTS = ["common", "datePicker", "dateStringCellEditor", "keys", "linkRecordPicker"];

/** Controls that few forms need: they load with the first field that does. */
const LATER: Readonly<Record<string, readonly string[]>> = {
  "src/ui/datePicker.tsx": ["DatePicker"],
  "src/tables/records/form/choiceSelect.tsx": ["ChoiceSelect", "PersonSelect"],
};

/** Kilobytes of compressed scripts and styles that somebody loads who opens a form, perhaps on a train. */
const LIMIT = 180;

/** The page that strangers fill in. */
export function formPage(): Plugin {
  const leftOut = new Set<string>();
  return {
    name: "norvane-form-page",
    apply: "build",
    async generateBundle(_options, bundle) {
      const output = await addLonePage(this, bundle, {
        page: PAGE,
        target: "es2022",
        plugins: [loadLater(), texts(TEXTS), kitTexts(leftOut)],
      });
      const missing = [...leftOut].filter((key) =>
        output.some((file) => file.type === "chunk" && file.code.includes(key)),
      );
      if (missing.length) this.error(`The page of a form lacks texts of the kit: ${missing.join(", ")}.`);
      // what is neither minified nor sent anywhere may weigh more
      if (this.environment.config.mode === "development") return;
      const kilobytes = weightOf(output);
      if (kilobytes > LIMIT)
        this.error(
          `The page of a form weighs ${kilobytes} kB, more than ${LIMIT}. Load the rest with import().`,
        );
      console.log(`The page of a form: ${kilobytes} of ${LIMIT} kB.`);
    },
  };
}

/** Gives the kit only its texts of `KIT_TEXTS`; the keys of the others go into `leftOut`. */
function kitTexts(leftOut: Set<string>): Plugin {
  return {
    name: "norvane-kit-texts",
    enforce: "pre",
    async load(id) {
      if (!normalizePath(id).includes("/src/ui/texts/")) return undefined;
      const { default: all } = (await import(pathToFileURL(id).href)) as { default: Record<string, string> };
      const isShown = (key: string) => KIT_TEXTS.includes(key.split(".")[0]!);
      for (const key of Object.keys(all)) if (!isShown(key)) leftOut.add(key);
      return `export default ${JSON.stringify(Object.fromEntries(Object.entries(all).filter(([key]) => isShown(key))))}`;
    },
  };
}

/** Puts a part in their place that fetches them when it is drawn. */
function loadLater(): Plugin {
  const MARK = "\0later:";
  return {
    name: "norvane-load-later",
    enforce: "pre",
    async resolveId(source, importer, options) {
      if (importer?.startsWith(MARK)) return undefined;
      const found = await this.resolve(source, importer, { ...options, skipSelf: true });
      const isMeant =
        found && Object.keys(LATER).some((file) => normalizePath(found.id).endsWith(`/${file}`));
      return isMeant ? MARK + found.id : found;
    },
    load(id) {
      if (!id.startsWith(MARK)) return undefined;
      const file = id.slice(MARK.length);
      const names = Object.entries(LATER).find(([own]) => normalizePath(file).endsWith(`/${own}`))![1];
      const partOf = (name: string) =>
        `const ${name}Part = lazy(() => import(${JSON.stringify(file)}).then((all) => ({ default: all.${name} })));` +
        `export const ${name} = (props) => createElement(Suspense, null, createElement(${name}Part, props));`;
      return `import { createElement, lazy, Suspense } from "react";${names.map(partOf).join("")}`;
    },
  };
}

/** The weight of a page without what it loads later, or not at all. */
function weightOf(output: Rolldown.RolldownOutput["output"]): number {
  const page = output.find(({ fileName }) => fileName === PAGE) as Rolldown.OutputAsset;
  const chunks = output.filter((file) => file.type === "chunk");
  const reached = new Set(chunks.filter(({ isEntry }) => isEntry));
  for (const { imports } of reached)
    for (const chunk of chunks) if (imports.includes(chunk.fileName)) reached.add(chunk);
  const html = String(page.source);
  const styles = output.filter((file) => file.fileName.endsWith(".css") && html.includes(file.fileName));
  const parts = [
    ...[...reached].map(({ code }) => code),
    ...styles.map((file) => ("source" in file ? file.source : "")),
  ];
  return Math.round(parts.reduce((sum, part) => sum + gzipSync(part).length, 0) / 1000);
}
