import type { Node } from "@tiptap/pm/model";
import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { isFileRefused, mayPass } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import type { DocumentScope } from "../documentScope.ts";
import { insertUploadedImage } from "./insertImages.ts";
import { kivdocImageUpload, largestSize } from "./upload.ts";
import {
  dropPicture,
  findStored,
  isResting,
  isWaiting,
  keepPicture,
  listWaitingPictures,
  noteStored,
  readWaitingPicture,
  restPicture,
  storedAs,
} from "./waitingPictures.ts";

const MAX_IMAGES = 10;
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
const RETRY_MS = 30_000;
const UNUSED_LIFE_MS = 30 * 24 * 60 * 60 * 1000;

const log = createLogger("KivDoc");

/**
 * Puts pictures into the text, where they show at once, and uploads them. What the server never takes goes away again;
 * offline, or while the storage is full, they wait on this computer.
 */
export function addPictures(scope: DocumentScope, files: readonly File[], position: number): void {
  const taken = takeWithinLimits(files).filter(isAccepted);
  const view = scope.editor()?.view;
  if (taken.length === 0 || !view) return;
  const pictures = taken.map((file) => ({ file, id: keepPicture(scope.documentId, file) }));
  const images = pictures.map(({ file, id }) => ({ fileId: id, alt: file.name }));
  insertUploadedImage(view, position, images);
  for (const { id, file } of pictures) void sendPicture(scope, id, file);
}

function takeWithinLimits(files: readonly File[]): readonly File[] {
  if (files.length < 2) return files;
  const taken = files.slice(0, MAX_IMAGES).filter(({ size }) => size <= MAX_IMAGE_BYTES);
  if (taken.length < files.length)
    toast.warning(
      i18n.t("kivdoc:imageBatchLimitedDesc", "单次最多 {{count}} 张，单张不超过 20MB", { count: MAX_IMAGES }),
      { title: i18n.t("kivdoc:imageBatchLimited", "部分图片被跳过") },
    );
  return taken;
}

function isAccepted(file: File): boolean {
  if (file.size === 0) {
    toast.error(i18n.t("kivdoc:importEmptyFileDesc", "无法导入空文件"), {
      title: i18n.t("kivdoc:importEmptyFile", "文件为空"),
    });
    return false;
  }
  const verdict = kivdocImageUpload.validate(file);
  if (!verdict.valid) toast.error(refusalText(largestSize(verdict)));
  return verdict.valid;
}

export const refusalText = (maxSize: string | undefined) =>
  maxSize
    ? i18n.t("kivdoc:imageTooLarge", "文件过大，最大支持 {{maxSize}}", { maxSize })
    : i18n.t("kivdoc:imageTypeNotSupported", "不支持的文件类型，请上传图片文件");

const underWay = new Map<string, Promise<boolean>>();

/**
 * Has a picture go by its name on the server, once it has one: it may have waited when somebody copied it, or took it out
 * of the text. False while it waits; then it is sent if it lies here.
 */
export function nameWhenStored(scope: DocumentScope, id: string): boolean {
  const fileId = storedAs(id);
  const sending = underWay.get(id);
  if (sending) void sending.then((isStored) => isStored && nameWhenStored(scope, id));
  else if (!fileId && isWaiting(id) && scope.editor()?.isEditable)
    void findStored(id).then((found) => (found ? nameWhenStored(scope, id) : tryAgainLater(scope)));
  // the editor is still drawing it
  if (fileId) setTimeout(() => rename(scope, id, fileId));
  return fileId !== undefined;
}

const rename = (scope: DocumentScope, id: string, fileId: string) =>
  changeImages(scope, (attrs) => attrs["fileId"] === id && { fileId });

/** Sends a picture, and answers whether it is on the server. */
async function sendPicture(scope: DocumentScope, id: string, file: File): Promise<boolean> {
  if (underWay.has(id) || isResting(id)) return false;
  const sending = upload(scope, id, file).finally(() => underWay.delete(id));
  underWay.set(id, sending);
  return sending;
}

async function upload(scope: DocumentScope, id: string, file: File): Promise<boolean> {
  try {
    const { fileId } = await kivdocImageUpload.upload(file, { contextId: scope.documentId, waitingId: id });
    scope.pictures.know(fileId, file);
    noteStored(id, fileId);
    // whoever has closed the document meanwhile finds the picture when it is opened again
    if (!scope.editor()) return true;
    rename(scope, id, fileId);
    await dropPicture(id).catch(() => undefined);
    return true;
  } catch (error) {
    if (mayPass(error)) {
      log.info("a picture waits for the server:", error);
      tryAgainLater(scope);
    } else {
      if (isFileRefused(error)) {
        changeImages(scope, (attrs) => attrs["fileId"] === id && "remove");
        void dropPicture(id).catch(() => undefined);
      } else restPicture(id);
      const title = i18n.t("kivdoc:imageUploadFailed", "图片上传失败");
      toast.error(title, { title, description: failureText(error, file.name) });
    }
    return false;
  }
}

/**
 * Uploads the pictures that this computer has kept while it was offline, and those that stand in the text with all their
 * bytes. Answers how many there were.
 */
export async function reuploadOfflineImages(scope: DocumentScope): Promise<number> {
  let count = 0;
  const sent = new Set<unknown>();
  for (const { fileId, src } of imagesOf(scope)) {
    const picture: unknown = fileId ?? src;
    // the same one may stand in many places
    if (sent.has(picture)) continue;
    sent.add(picture);
    if (isWaiting(fileId)) {
      const stored = await findStored(fileId);
      const file = stored ? undefined : await readWaitingPicture(fileId);
      if (stored) rename(scope, fileId, stored);
      if (file && (await sendPicture(scope, fileId, file))) count++;
    } else if (isDataImage(src) && (await sendInlineImage(scope, src))) count++;
  }
  return count;
}

/**
 * Removes pictures that were taken out of the text again before they were uploaded. A while passes first: where
 * somebody else has deleted the words around them, they are in the history, from which a person may bring them back.
 */
export async function dropUnusedPictures(scope: DocumentScope): Promise<void> {
  const used = new Set(imagesOf(scope).map(({ fileId }) => fileId));
  for (const { id, documentId, keptAt } of await listWaitingPictures())
    if (documentId === scope.documentId && !used.has(id) && Date.now() - (keptAt ?? 0) > UNUSED_LIFE_MS)
      await dropPicture(id);
}

export const isDataImage = (src: unknown): src is string =>
  typeof src === "string" && src.startsWith("data:image/");

async function sendInlineImage(scope: DocumentScope, src: string): Promise<boolean> {
  try {
    const type = /^data:([^;,]+)/.exec(src)?.[1] ?? "image/png";
    const file = new File([await fetchAttachmentBuffer({ url: src })], `reupload-${Date.now()}.png`, {
      type,
    });
    const { fileId } = await kivdocImageUpload.upload(file, { contextId: scope.documentId });
    scope.pictures.know(fileId, file);
    changeImages(scope, (attrs) => attrs["src"] === src && { src: null, fileId });
    return true;
  } catch (error) {
    log.warn("[kivdoc] failed to re-upload offline image:", error);
    if (mayPass(error)) tryAgainLater(scope);
    return false;
  }
}

const retries = new Map<string, ReturnType<typeof setTimeout>>();

function tryAgainLater(scope: DocumentScope): void {
  clearTimeout(retries.get(scope.documentId));
  const again = () => {
    clearTimeout(timer);
    window.removeEventListener("online", again);
    // closed meanwhile: they are sent when it is opened again
    if (!scope.editor()) return;
    void reuploadOfflineImages(scope).then(tellSent);
  };
  const timer = setTimeout(again, RETRY_MS);
  window.addEventListener("online", again);
  retries.set(scope.documentId, timer);
}

export function tellSent(count: number): void {
  if (count > 0)
    toast.success(i18n.t("kivdoc:imageReuploadSuccess", "{{count}} 张离线图片已重新上传", { count }));
}

function imagesOf(scope: DocumentScope): Node["attrs"][] {
  const found: Node["attrs"][] = [];
  scope.editor()?.state.doc.descendants(({ type, attrs }) => {
    if (type.name === "image") found.push(attrs);
  });
  return found;
}

/** Changes pictures in the text as it is now. It is nothing that a person could undo. */
function changeImages(
  scope: DocumentScope,
  changeOf: (attrs: Node["attrs"]) => Record<string, unknown> | "remove" | false,
): void {
  const editor = scope.editor();
  if (!editor) return;
  const { tr } = editor.state;
  editor.state.doc.descendants((node, position) => {
    const change = node.type.name === "image" && changeOf(node.attrs);
    const place = tr.mapping.map(position);
    if (change === "remove") tr.delete(place, place + node.nodeSize);
    else if (change)
      for (const [name, value] of Object.entries(change)) tr.setNodeAttribute(place, name, value);
  });
  if (tr.docChanged) editor.view.dispatch(tr.setMeta("addToHistory", false));
}
