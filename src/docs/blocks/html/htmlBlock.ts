import type { Node, Schema } from "@tiptap/pm/model";
import { isHtmlBlockSource } from "#protocol/docs/addresses.ts";
import { normalizeHtmlBlockHeight } from "#protocol/docs/directives.ts";
import { newId } from "#protocol/ids.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { DocumentScope } from "../documentScope.ts";
import { kivdocHtmlUpload, largestSize } from "../images/upload.ts";
import { knowHtmlArtifact } from "./useHtmlArtifactSource.ts";

interface HtmlBlockAttributes {
  blockId: string | null;
  fileId: string;
  /** The page's address, for blocks from before pages were stored with their document. */
  src: string;
  title: string;
  height: number;
}

export const sanitizeHtmlBlockSrc = (src: unknown): string => (isHtmlBlockSource(src) ? src.trim() : "");

const untitled = () => i18n.t("kivdoc:htmlBlock.untitled", "未命名 HTML");

const htmlTitleFromFileName = (name: string): string => name.replace(/\.html?$/i, "").trim() || untitled();

/** A new HTML block, of what is known of its page. */
const newHtmlBlock = (
  schema: Schema,
  { height, title, ...attributes }: Pick<HtmlBlockAttributes, "fileId"> & Partial<HtmlBlockAttributes>,
): Node =>
  schema.nodes["htmlBlock"]!.create({
    ...attributes,
    blockId: newId(),
    title: title || untitled(),
    height: normalizeHtmlBlockHeight(height),
  });

/** Stores HTML files with the document and puts them in, one behind the other. Tells of those that it can't take. */
export async function addHtmlFiles(
  scope: DocumentScope,
  files: readonly File[],
  position: number,
): Promise<void> {
  const anchor = blockAt(scope.editor()?.state.doc, position);
  const uploads = await Promise.all(files.map((file) => runHtmlUpload(file, scope.documentId)));
  const { state, view } = scope.editor() ?? {};
  const blocks = uploads.flatMap((page) => (page && state ? newHtmlBlock(state.schema, page) : []));
  if (!state || blocks.length === 0) return;
  const { from, to } = placeBehind(state.doc, anchor);
  // somebody wants to write on below the last one
  const end = to === state.doc.content.size ? [state.schema.nodes["paragraph"]!.create()] : [];
  view?.dispatch(state.tr.replaceWith(from, to, [...blocks, ...end]).scrollIntoView());
}

/** The block that stands at a place of the text: others may write above it meanwhile. */
const blockAt = (doc: Node | undefined, position: number): unknown =>
  doc?.resolve(Math.min(Math.max(position, 0), doc.content.size)).node(1)?.attrs["blockId"];

/** An empty line is only the place for what comes there. */
function placeBehind(doc: Node, blockId: unknown): { from: number; to: number } {
  let [from, to] = [doc.content.size, doc.content.size];
  doc.forEach((block, offset) => {
    if (!blockId || block.attrs["blockId"] !== blockId) return;
    to = offset + block.nodeSize;
    from = block.isTextblock && block.content.size === 0 ? offset : to;
  });
  return { from, to };
}

/** Uploads a page, and answers what a new block has of it; nothing when it wasn't stored. */
async function runHtmlUpload(
  file: File,
  documentId: string,
): Promise<Pick<HtmlBlockAttributes, "fileId" | "src" | "title"> | undefined> {
  const verdict = kivdocHtmlUpload.validate(file);
  if (!verdict.valid) {
    const maxSize = largestSize(verdict);
    toast.error(
      maxSize
        ? i18n.t("kivdoc:htmlBlock.uploadTooLarge", "文件过大，最大支持 {{maxSize}}", { maxSize })
        : i18n.t("kivdoc:htmlBlock.uploadTypeNotSupported", "仅支持上传 .html / .htm 文件"),
    );
    return undefined;
  }
  const progress = toast.info(i18n.t("kivdoc:htmlBlock.uploading", "正在上传 HTML…"), { duration: 0 });
  const failed = i18n.t("kivdoc:htmlBlock.uploadFailed", "HTML 上传失败");
  try {
    const { fileId, url: src } = await kivdocHtmlUpload.upload(file, { documentId });
    progress.destroy();
    if (!fileId) return void toast.error(failed);
    knowHtmlArtifact(documentId, fileId, await file.text());
    toast.success(i18n.t("kivdoc:htmlBlock.uploadSuccess", "HTML 上传成功"));
    return { fileId, src, title: htmlTitleFromFileName(file.name) };
  } catch (error) {
    progress.destroy();
    toast.error(failed, { title: failed, description: failureText(error, file.name) });
    return undefined;
  }
}
