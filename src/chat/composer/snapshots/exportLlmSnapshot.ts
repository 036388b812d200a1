import { downloadBlob } from "#src/services/saveBlob.ts";

/** What a model was sent, as a file in the person's downloads. */
export const exportLlmSnapshot = (text: string, fileName: string): void =>
  downloadBlob(new Blob([text], { type: "application/json" }), fileName);
