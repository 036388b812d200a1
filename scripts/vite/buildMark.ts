import { utimesSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Plugin } from "vite";
import { BUILD_MARK } from "../../host/launcher/buildPages.ts";

/** Marks the pages once all of them are written: a build that broke off leaves no mark. */
export function buildMark(): Plugin {
  let folder = "";
  let begun = new Date();
  return {
    name: "norvane-build-mark",
    apply: "build",
    configResolved(config) {
      folder = resolve(config.root, config.build.outDir);
    },
    buildStart() {
      begun = new Date();
    },
    writeBundle: {
      order: "post",
      sequential: true,
      handler() {
        const mark = join(folder, BUILD_MARK);
        writeFileSync(mark, "");
        utimesSync(mark, begun, begun);
      },
    },
  };
}
