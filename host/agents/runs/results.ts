import { basename, isAbsolute, normalize } from "node:path";
import type { RichContentBlock } from "#protocol/agent/messages.ts";
import { isInside } from "../../core/files.ts";
import type { FinishedCall } from "../contracts.ts";

const MAX_RESULTS = 3;
/** The tools that write files. */
export const CHANGING = ["write_file", "edit_file"];

interface ChangedFile {
  path: string;
  /** From the working folder, where the agent named it so. */
  named: string;
}

/** The files that a run leaves behind: they stand below its last words, and among the conversation's tabs. */
export function createResults() {
  let files: ChangedFile[] = [];

  return {
    note({ call, result }: FinishedCall) {
      const path = result.success ? result.data.path : undefined;
      if (typeof path !== "string") return;
      if (call.name === "delete_file") files = files.filter((known) => !isInside(path, known.path));
      if (!CHANGING.includes(call.name)) return;
      const named = typeof call.input.path === "string" ? normalize(call.input.path) : path;
      const isRelative = !isAbsolute(named) && !/^(~|\.\.)/.test(named);
      files = [{ path, named: isRelative ? named : path }, ...files.filter((known) => known.path !== path)];
    },

    /** A few, the latest first. */
    blocks: (): RichContentBlock[] =>
      files.slice(0, MAX_RESULTS).map(({ named }) => ({
        type: "norvane_rich_content",
        kind: "file",
        summary: basename(named),
        payload: {
          artifact_kind: "local_file",
          relative_path: named,
          filename: basename(named),
          auto_register: true,
        },
      })),
  };
}
