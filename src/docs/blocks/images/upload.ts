/*
 * Checks the pictures and HTML pages of a document and sends them through directUpload as private
 * files, each kind in its own folder. Both uploads run their check again, so a file that breaks
 * the rules throws before anything is sent, even if the caller never asked. Refusals travel as
 * reason strings, from which the size limit can be read back for a message.
 */
import { directUpload } from "#src/services/directUpload.ts";
import { createLogger } from "#src/services/log.ts";
import { type UploadVerdict, validateUploadFile } from "#src/services/uploadRules.ts";

/**
 * Folder, module and context type have defaults; the two ids go on as undefined when left out.
 */
export interface ImageUploadOptions {
  folder?: string;
  module?: string;
  contextType?: string;
  contextId?: string;
  waitingId?: string;
}

const log = createLogger("KivDoc");
const MAX_HTML_BYTES = 20 * 1024 * 1024;

/** Pictures and pages of a document are stored for it alone. */
export const kivdocImageUpload = {
  validate: (file: File): UploadVerdict => validateUploadFile(file, "IMAGE"),
  async upload(
    file: File,
    {
      folder = "kivdoc/images",
      module = "kivdoc",
      contextType = "document",
      contextId,
      waitingId,
    }: ImageUploadOptions = {},
  ) {
    const verdict = kivdocImageUpload.validate(file);
    if (!verdict.valid) throw new Error(verdict.reason || "File validation failed");
    const options = { folder, module, contextType, contextId, waitingId, isPublic: false };
    const { accessUrl: url, fileId, fileKey } = await directUpload(file, storedName(file), options);
    // A finished transfer still counts as failed without both an address and an id, because the
    // document names the picture by that id.
    if (!url || !fileId) throw new Error("Image upload completed without a usable private file reference");
    return { url, fileId, ...(fileKey && { fileKey }) };
  },
};

/**
 * Either sign is enough: "notes.HTM" passes with an empty type.
 */
export const isHtmlUploadFile = ({ name, type }: Pick<File, "name" | "type">) =>
  /\.html?$/i.test(name) || type === "text/html";

export const kivdocHtmlUpload = {
  validate(file: File): UploadVerdict {
    if (!isHtmlUploadFile(file)) return { valid: false, reason: "unsupportedType" };
    // A file of exactly 20 MB still passes; one byte more gives "fileTooLarge:20".
    if (file.size > MAX_HTML_BYTES)
      return { valid: false, reason: `fileTooLarge:${MAX_HTML_BYTES / 1024 / 1024}` };
    return { valid: true };
  },
  async upload(file: File, { documentId }: { documentId?: string }) {
    if (!kivdocHtmlUpload.validate(file).valid) throw new Error("HTML file validation failed");
    const startedAt = performance.now();
    // Measured at each call, so the lines for success and failure both tell the time up to then.
    const took = () => `(${Math.round(performance.now() - startedAt)}ms)`;
    log.info(`html upload start name=${file.name} size=${file.size} document=${documentId ?? "-"}`);
    try {
      const { fileId } = await directUpload(file, storedName(file), {
        folder: "kivdoc/html",
        module: "kivdoc",
        contextType: "document",
        contextId: documentId,
        isPublic: false,
      });
      log.info(`html upload done name=${file.name} fileId=${fileId} ${took()}`);
      return { url: "", fileId };
    } catch (error) {
      log.error(`html upload failed name=${file.name} ${took()}:`, error);
      // Logged here, but the caller still has to deal with it.
      throw error;
    }
  },
};

/** "20 MB" of a verdict like "fileTooLarge:20"; nothing when something else is wrong. */
export const largestSize = (verdict: UploadVerdict): string | undefined => {
  // A valid verdict, another reason or a missing number all leave megabytes undefined, which is
  // then the answer.
  const [, megabytes] = verdict.valid ? [] : (/^fileTooLarge(?::(\d+))?/.exec(verdict.reason) ?? []);
  return megabytes && `${megabytes} MB`;
};

/** A file's name as any system can write it to its disk. */
// oxlint-disable-next-line no-control-regex
const storedName = ({ name }: File) => name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, "_").slice(-200) || "file";
