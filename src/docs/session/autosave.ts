import { plaintextFromMarkdown } from "#protocol/docs/plaintext.ts";
import {
  type AutosaveOptions as Options,
  type AutosaveResult,
  createAutosave,
} from "#src/services/autosave.ts";
import { createLogger } from "#src/services/log.ts";
import { type DocumentContentPayload, isKivDocVersionConflictError } from "./documentApi.ts";
import type { DocumentDraft } from "./state.ts";

export type { ConflictAction } from "#src/services/autosave.ts";

export interface AutosaveOptions extends Omit<Options<AutosaveResult>, "save" | "isConflict" | "log"> {
  getDraft(): Partial<DocumentDraft>;
  /** Which version the draft began from. */
  getBaseVersion(): number | null;
  save(payload: DocumentContentPayload): Promise<AutosaveResult>;
}

const log = createLogger("KivDocAutosave");

/** Saves what somebody writes in a document. */
export const createAutosaveController = ({ getDraft, getBaseVersion, save, ...options }: AutosaveOptions) =>
  createAutosave({
    ...options,
    save: () => save(payloadOf(getDraft(), getBaseVersion())),
    isConflict: isKivDocVersionConflictError,
    log,
  });

function payloadOf(
  { pmJson, markdown = "", plaintext }: Partial<DocumentDraft>,
  baseVersion: number | null,
): DocumentContentPayload {
  return {
    baseVersion,
    pmJson: pmJson ?? ({} as DocumentDraft["pmJson"]),
    markdown,
    plaintext: plaintext ?? plaintextFromMarkdown(markdown),
  };
}
