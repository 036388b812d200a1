/*
 * Turns pasted or dropped things into text for a terminal. Text goes in as it is; pictures, files
 * and folders go to the host through `ask`, which answers with a path, and that path is quoted and
 * pasted. Files are first looked up by their properties, and their bytes are sent just when that
 * finds nothing. Failures end in a log entry and a toast, so a failed lookup or upload pastes
 * nothing.
 */
import type { PastedFile } from "#protocol/host/pty.ts";
import { norvane } from "#src/bridge/host.ts";
import { describeFolder } from "#src/services/droppedFolder.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { formatKeys } from "#src/ui/keys.tsx";
import { message, toast } from "#src/ui/toast.tsx";
import { pasteToTerminal, quoteShellPath, quoteShellPaths } from "../screen/paste.ts";
import { terminalKeys } from "./terminalKeys.ts";

const MAX_PICTURE_BYTES = 10 * 1024 * 1024;
/**
 * Holds for files whose bytes must be sent; one that the host finds by its properties may be
 * larger.
 */
const MAX_FILE_BYTES = 50 * 1024 * 1024;

const log = createLogger("TerminalSession");

/** Pastes what was copied, as the event of the browser's own key brings it. */
export function pasteFrom(sessionId: string, data: DataTransfer): Promise<void> {
  // Text comes first, as spreadsheets and others copy a picture along with it. The data is read
  // before any wait, because the browser empties it once the event is over.
  const text = data.getData("text/plain");
  if (text) return pasteToTerminal(sessionId, text);
  const item = [...data.items].find(({ kind, type }) => kind === "file" && type.startsWith("image/"));
  const picture = item?.getAsFile();
  // Ctrl+Shift+V brings text alone, and plain Ctrl+V belongs to the shell
  return picture ? pastePicture(sessionId, picture) : pasteCopied(sessionId);
}

/** Pastes for the menu. The browser may ask the person first. */
export async function pasteCopied(sessionId: string): Promise<void> {
  // Any failure gives an empty list, so nothing is pasted. A refusal is the one that the person is
  // told of, as it can be got round with the keys.
  const items = await navigator.clipboard.read().catch((error: unknown) => {
    if (error instanceof DOMException && error.name === "NotAllowedError") tellClosedClipboard();
    return [];
  });
  // The first item with text or a picture ends the search; later ones are not pasted.
  for (const item of items) {
    if (item.types.includes("text/plain"))
      return pasteToTerminal(sessionId, await (await item.getType("text/plain")).text());
    const type = item.types.find((candidate) => candidate.startsWith("image/"));
    // The empty name makes `find` skip the lookup and send the bytes at once, since copied pixels
    // have no file to look for.
    if (type) return pastePicture(sessionId, new File([await item.getType(type)], "", { type }));
  }
}

function tellClosedClipboard(): void {
  const keys = formatKeys(terminalKeys().paste);
  toast.error(
    i18n.t("terminal:clipboardClosed", "浏览器不允许读取剪贴板。文字仍可用 {{keys}} 粘贴。", { keys }),
    { id: "terminal-clipboard" },
  );
}

/** Programs take pictures by their path: the host keeps it, and the terminal gets to know where. */
async function pastePicture(sessionId: string, picture: File): Promise<void> {
  if (picture.size > MAX_PICTURE_BYTES) {
    // Whole megabytes for the message: 12.6 is shown as 13.
    const size = Math.round(picture.size / 1024 / 1024);
    toast.error(i18n.t("terminal:imagePaste.tooLarge", "图片过大 ({{size}}MB)，最大 10MB", { size }));
    return;
  }
  const saving = message.loading(i18n.t("terminal:imagePaste.saving", "正在保存图片…"));
  try {
    const { filePath } = await find(picture);
    // The blank at the end parts the path from what is typed next.
    await pasteToTerminal(sessionId, `${quoteShellPath(filePath)} `);
  } catch (error) {
    log.error("图片粘贴失败:", error);
    toast.error(i18n.t("terminal:imagePaste.failed", "图片粘贴失败"));
  } finally {
    saving.destroy();
  }
}

/** Types the paths of what was let go over the terminal. */
export async function dropInto(sessionId: string, transfer: DataTransfer): Promise<void> {
  // Taken now, together with the items, as the transfer is empty after the first wait.
  const path = transfer.getData("text/plain");
  const files = [...transfer.items].flatMap((item): (File | FileSystemDirectoryEntry)[] => {
    // Folders must be told apart by their entry, because getAsFile gives a File for them, too,
    // without usable content. Items of text give null and fall out.
    const entry = item.kind === "file" ? item.webkitGetAsEntry?.() : null;
    if (entry?.isDirectory) return [entry as FileSystemDirectoryEntry];
    const file = item.getAsFile();
    return file ? [file] : [];
  });
  // Text without files is taken for a single path, so blanks in it are quoted and do not split it.
  if (files.length === 0 && path) return pasteToTerminal(sessionId, `${quoteShellPath(path)} `);
  try {
    if (files.length === 0) throw new Error("nothing with a path");
    // Asks for all at once and keeps their order. One failure rejects the whole drop, so no
    // partial list of paths is typed.
    const found = await Promise.all(
      files.map((file) => (file instanceof File ? find(file) : findFolder(file))),
    );
    await pasteToTerminal(sessionId, `${quoteShellPaths(found.map(({ filePath }) => filePath))} `);
    if (found.some(({ isCopy }) => isCopy))
      toast.warning(
        i18n.t(
          "terminal:dragDrop.isCopy",
          "找不到原文件的位置，插入的是副本的路径。对副本的修改不会影响原文件。",
        ),
      );
  } catch (error) {
    log.warn("drop:", error);
    toast.error(i18n.t("terminal:dragDrop.pathError", "无法读取文件路径"));
  }
}

/** A dropped file is looked for before anything is sent: films and disk images have a place, too. */
async function find(file: File) {
  const { name, size, type: mimeType, lastModified: modifiedAt } = file;
  // An error here counts as "not found" and leads on to sending the bytes.
  const dropped = name && (await ask({ name, size, mimeType, modifiedAt }).catch(() => null));
  if (dropped) return dropped;
  // Checked after the lookup, so a film of 2 GB that was found passes, while one that was not is
  // refused before it is read into memory.
  if (size > MAX_FILE_BYTES) throw new Error("too large");
  return ask({ bytes: new Uint8Array(await file.arrayBuffer()), mimeType, ...(name && { name }) });
}

const findFolder = async (folder: FileSystemDirectoryEntry) =>
  ask({ ...(await describeFolder(folder)), mimeType: "" });

/**
 * Turns a missing host and a refused request into errors alike, so callers that get an answer can
 * rely on its success.
 */
async function ask(file: PastedFile) {
  const answer = await norvane()?.pty?.pasteImage?.(file);
  if (!answer?.success) throw new Error(answer?.error ?? "no host");
  return answer;
}
