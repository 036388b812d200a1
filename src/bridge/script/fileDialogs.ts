/*
 * Builds the open and save dialogs of a page on top of host operations. Both take the same steps
 * in order: the host opens a starting folder, `askForPaths` lets the user pick, and `choose`
 * reports the paths before the caller gets them.
 */
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import type { FileDialogOperations } from "#protocol/host/fileDialog.ts";
import { SCRIPT_OPERATIONS } from "#protocol/host/operations.ts";
import { askForPaths } from "./fileDialog/dialog.ts";
import { texts } from "./fileDialog/texts.ts";
import type { InvokeWithEnvelope } from "./invoke.ts";

/** Lets the user choose files. The host learns of every choice, because it writes only where one was made. */
export function createFileDialogs(
  invoke: InvokeWithEnvelope,
): Pick<NorvaneBridge, "showOpenDialog" | "showSaveDialog"> {
  // The methods of `host` come from the operation table: a name missing there is undefined at run
  // time, although the cast hides it from the type checker.
  const names = Object.keys(SCRIPT_OPERATIONS.fileDialog);
  const host = Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => invoke(`fileDialog:${name}`, ...args)]),
  ) as unknown as FileDialogOperations;

  return {
    async showSaveDialog({ defaultPath, defaultDirectory, filters = [] }) {
      const start = await host.open({ path: defaultPath, directory: defaultDirectory });
      const paths = await askForPaths(host, start, { kind: "save", multiple: false, filters });
      await host.choose({ kind: "save", paths });
      // An empty list of paths becomes null.
      return paths[0] ?? null;
    },

    async showOpenDialog({ properties, defaultFolder, filters = [] }) {
      // `openDirectory` wins over whatever else `properties` holds.
      const kind = properties.includes("openDirectory") ? "folder" : "file";
      const start = await host.open({ folder: defaultFolder });
      const paths = await askForPaths(host, start, {
        kind,
        multiple: properties.includes("multiSelections"),
        filters: filters.length > 0 ? [...filters, { name: texts.allFiles(), extensions: ["*"] }] : [],
      });
      await host.choose({ kind: "open", paths });
      return paths;
    },
  };
}
