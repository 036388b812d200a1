import type { FileDialogOperations } from "#protocol/host/fileDialog.ts";
import { HostFailure } from "../core/failure.ts";
import { realPath } from "../core/files.ts";

/**
 * A page's choice counts where the host has begun a dialog for it or asked about a folder, and once. Else whatever got
 * into a page could open folders in its person's name.
 */
export function awaitChoices(dialog: FileDialogOperations) {
  let dialogs = 0;
  const asked = new Set<string>();

  const operations: FileDialogOperations = {
    ...dialog,
    async open(start) {
      dialogs++;
      return dialog.open(start);
    },
    async choose(choice) {
      const paths = await Promise.all(choice.paths.map(realPath));
      const isAnswer = paths.length > 0 && paths.every((path) => asked.has(path));
      if (!isAnswer && dialogs === 0) throw notAsked();
      if (!isAnswer) dialogs--;
      await dialog.choose(choice);
      // whoever shows a folder may open it to agents, too
      for (const path of paths) asked[isAnswer ? "delete" : "add"](path);
    },
    async allowForAgents(request) {
      if (!asked.delete(await realPath(request.path))) throw notAsked();
      await dialog.allowForAgents(request);
    },
  };
  return { operations, ask: async (folder: string) => void asked.add(await realPath(folder)) };
}

const notAsked = () => new HostFailure("NOT_ASKED", "Nobody was asked about this.");
