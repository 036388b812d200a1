import type { EditorState, Text } from "@codemirror/state";
import { create } from "zustand";
import type { FailedOutcome } from "#protocol/host/envelope.ts";
import type { TextForm } from "#protocol/host/files.ts";
import type { ById } from "#src/services/byId.ts";

/**
 * The text files that people edit here, one document for each, whoever shows it: all editors of a file have the same
 * text, and what is unsaved is known in one place. Paths hold slashes.
 */
export interface FileDocument {
  /** The text, the caret that moved last, and what can be undone. Each view has a caret of its own. */
  state: EditorState;
  /** The text that the file has, as far as this window knows. */
  saved: Text;
  file: FileFacts;
  isUnsaved: boolean;
  /** "saved" for a moment after it was. */
  step: "idle" | "saving" | "saved";
  trouble?: DocumentTrouble | undefined;
  /**
   * A mark of the file that vanished. The same one comes back with its drive, and hides what was saved in its place.
   */
  vanished?: string | undefined;
}

export interface FileFacts extends TextForm {
  /** The version of the file; null while there is no such file. */
  version: string | null;
  isWritable: boolean;
  hasMixedLineEnds?: true;
  /** Whether the file is a link: git keeps where it leads, and not this text. */
  isLink?: true;
}

export type DocumentTrouble =
  /** Somebody else has written to the file, and there are unsaved words. `isSaving`: the person wants them saved. */
  | { kind: "changed"; text: Text; file: FileFacts; isSaving: boolean }
  /** The file isn't there any more. Saving makes it anew. */
  | { kind: "gone" }
  /** Something else lies there now that can't be edited: a folder, or a file that holds no text. */
  | { kind: "replaced" }
  | { kind: "unsaveable"; code: string | undefined; error: string };

export interface OpenFile {
  document?: FileDocument;
  /** Why there is no document. */
  failure?: Omit<FailedOutcome, "success"> | undefined;
  /** Whether the drive on which the file lies doesn't answer. */
  isSilent?: boolean;
}

/** The file that was used last is the last one. */
export const useOpenFiles = create<{ byPath: ById<OpenFile> }>()(() => ({ byPath: {} }));

export const fileDocument = (path: string): FileDocument | undefined =>
  useOpenFiles.getState().byPath[path]?.document;

export function changeOpenFile(path: string, changes: OpenFile): void {
  useOpenFiles.setState(({ byPath }) => ({ byPath: { ...byPath, [path]: { ...byPath[path], ...changes } } }));
}
