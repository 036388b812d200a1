import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type HtmlTagDescriptor, minifySync, type Plugin } from "vite";
import { applyStoredLanguage, applyStoredLook } from "../../src/boot/preboot.ts";
import { DEFAULT_LANGUAGE, LANGUAGE_TAGS, SUPPORTED_LANGUAGES } from "../../src/locales/languages.ts";
import { readCatalog } from "../texts/catalogs.ts";
import { ASKED_FOR_AT_ONCE } from "./chunks.ts";
import { COLOR_SCHEMES, DEFAULT_COLOR_SCHEME } from "../../src/ui/colorSchemes.ts";

const TOKENS = join(import.meta.dirname, "../../src/ui/tokens.css");
const ICON = join(import.meta.dirname, "../../public/icon.svg");

/**
 * Gives every page the same head: the bridge to the host, then the stored look, then the colours, so that the
 * window shows itself in the right colours and the right language before any module has loaded. A page that any browser
 * opens has no host, and nothing around it to load a sign from.
 */
export function pageHead({ hasHost = true } = {}): Plugin {
  return {
    name: "norvane-page-head",
    transformIndexHtml: {
      // last, so that the bundler leaves the bridge's script alone and nothing comes before it
      order: "post",
      handler: (html, { bundle = {} }) => [
        ...headTags(hasHost),
        ...fontTags(Object.keys(bundle)),
        ...(html.includes("boot-screen")
          ? [...applicationTags(Object.values(bundle)), bootLanguageTag()]
          : []),
      ],
    },
    configureServer(server) {
      server.watcher.on("change", (file) => {
        if (file === TOKENS) server.ws.send({ type: "full-reload" });
      });
    },
  };
}

function headTags(hasHost: boolean): HtmlTagDescriptor[] {
  const icon = hasHost ? "/icon.svg" : `data:image/svg+xml,${encodeURIComponent(readFileSync(ICON, "utf8"))}`;
  const bridge: HtmlTagDescriptor = { tag: "script", attrs: { src: "/bridge.js" }, injectTo: "head-prepend" };
  return [
    { tag: "meta", attrs: { charset: "UTF-8" }, injectTo: "head-prepend" },
    // the pages speak the language that was chosen in them; the browser's offer would lie over the window
    { tag: "meta", attrs: { name: "google", content: "notranslate" }, injectTo: "head-prepend" },
    { tag: "link", attrs: { rel: "icon", href: icon }, injectTo: "head-prepend" },
    ...(hasHost ? [bridge] : []),
    { tag: "script", children: prebootScript(), injectTo: "head-prepend" },
    { tag: "style", children: readFileSync(TOKENS, "utf8") + accentRules(), injectTo: "head-prepend" },
  ];
}

/** The script that sets the words of the boot screen, behind which it stands. */
function bootLanguageTag(): HtmlTagDescriptor {
  const texts = SUPPORTED_LANGUAGES.map((language) => {
    const { boot, errorBoundary } = readCatalog(language, "common") as Record<string, Record<string, string>>;
    return [language, { ...boot, exportLog: errorBoundary?.["exportLogs"] }];
  });
  const values = [Object.fromEntries(texts), LANGUAGE_TAGS, DEFAULT_LANGUAGE].map((value) =>
    JSON.stringify(value),
  );
  const { code } = minifySync("bootLanguage.js", `(${applyStoredLanguage})(${values.join()})`);
  return { tag: "script", children: code, injectTo: "body" };
}

/** Asked for before the stylesheet is read, the font is there when the first text is drawn, and no line jumps. */
function fontTags(files: string[]): HtmlTagDescriptor[] {
  return files
    .filter((file) => file.includes("inter-latin-wght-normal") && file.endsWith(".woff2"))
    .map((file) => ({
      tag: "link",
      attrs: { rel: "preload", as: "font", type: "font/woff2", crossorigin: "", href: `/${file}` },
      injectTo: "head-prepend",
    }));
}

/** The boot loads these as soon as it runs: they are on their way by then. */
function applicationTags(files: { name?: string; fileName: string }[]): HtmlTagDescriptor[] {
  return files
    .filter(({ name, fileName }) => fileName.endsWith(".js") && ASKED_FOR_AT_ONCE.includes(name ?? ""))
    .map(({ fileName }) => ({
      tag: "link",
      attrs: { rel: "modulepreload", crossorigin: "", href: `/${fileName}` },
      injectTo: "head",
    }));
}

function prebootScript(): string {
  const call = `(${applyStoredLook})(${JSON.stringify(COLOR_SCHEMES)}, "${DEFAULT_COLOR_SCHEME}")`;
  return minifySync("preboot.js", call).code;
}

/** One rule a colour scheme and look; the root's `data-color-scheme` picks it. */
function accentRules(): string {
  return Object.entries(COLOR_SCHEMES)
    .map(
      ([id, { light, dark }]) =>
        `:root[data-color-scheme="${id}"] { --primary: ${light}; }\n` +
        `:root.dark[data-color-scheme="${id}"] { --primary: ${dark}; }\n`,
    )
    .join("");
}
