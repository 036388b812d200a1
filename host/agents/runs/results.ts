import { basename, relative } from "node:path";
import type { RichContentBlock } from "#protocol/agent/messages.ts";
import { isInside } from "../../core/files.ts";
import type { FinishedCall } from "../contracts.ts";

const MAX_RESULTS = 3;
/** The tools that write files. */
export const CHANGING = ["write_file", "edit_file"];

/** The files that a run leaves behind: they stand below its last words, and among the conversation's tabs. */
export function createResults() {
  let paths: string[] = [];

  return {
    note({ call, result }: FinishedCall) {
      const path = result.success ? result.data.path : undefined;
      if (typeof path !== "string") return;
      if (call.name === "delete_file") paths = paths.filter((known) => !isInside(path, known));
      else if (CHANGING.includes(call.name)) paths = [path, ...paths.filter((known) => known !== path)];
    },

    /** A few, the latest first. */
    blocks: (folder: string): RichContentBlock[] =>
      paths.slice(0, MAX_RESULTS).map((path) => ({
        type: "norvane_rich_content",
        kind: "file",
        summary: basename(path),
        payload: {
          artifact_kind: "local_file",
          relative_path: isInside(folder, path) ? relative(folder, path) : path,
          filename: basename(path),
          auto_register: true,
        },
      })),
  };
}
