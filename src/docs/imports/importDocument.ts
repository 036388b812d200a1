/*
 * Turns a file into a stored document, and finds the one made earlier from the same source. The
 * file is joined with its pictures where its path is known, uploaded, read by an import job and
 * then saved through the API. Each step needs the result of the one before, and one that rejects
 * ends the import. The source key saved with the document is what the later search goes by.
 */
import { DOCUMENT, DOCUMENT_IMPORT, type DocumentRecord } from "#protocol/api/document.ts";
import { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { takePicturesBeside } from "#protocol/docs/picturesBeside.ts";
import { norvane } from "#src/bridge/host.ts";
import type { EditorCopy, EditorCopyPlace } from "#src/opening/editorCopies.ts";
import { apiService } from "#src/services/api.ts";
import { toBase64 } from "#src/services/base64.ts";
import { directUpload } from "#src/services/directUpload.ts";
import i18n from "#src/services/i18n.ts";
import { normalizeSlashPath } from "#src/services/paths.ts";
import { toast } from "#src/ui/toast.tsx";
import { runDocumentImportJob } from "../session/documentApi.ts";
import { isTruncatedFetchEnvelope } from "./truncatedFetch.ts";

/** Makes a document of another program's file. */
export async function importDocument(file: File, place: EditorCopyPlace): Promise<EditorCopy> {
  const { organizationId, spaceId, sourceKey, path } = place;
  // Stands before the upload, so that a cut file leaves nothing stored. Only names that end as
  // text are read for this.
  if (/\.(md|markdown|txt)$/i.test(file.name) && isTruncatedFetchEnvelope(await file.text()))
    throw new Error(
      i18n.t(
        "context:home.assetBrowser.importTruncatedFetchResult",
        "这是一份被截断的抓取摘要，后半部分不在文件中。请改为导入抓取工具保存的完整内容文件。",
      ),
    );
  // Links to pictures are relative to the file, so without its path there is no folder to look in
  // and it goes up unchanged.
  const whole = path && /\.(md|markdown)$/i.test(file.name) ? await withPictures(file, path) : file;
  // The name is passed by itself, because withPictures may give back a Blob, which has none.
  const { fileId } = await directUpload(whole, file.name, {
    folder: "kivdoc/imports",
    module: "kivdoc",
    organizationId,
    enableInstantUpload: false,
  });
  const read = await runDocumentImportJob({ organizationId, spaceId, fileRecordId: fileId });
  // Without a title in the text the file's name serves, less its last ending: "notes.v2.md"
  // becomes "notes.v2". The content goes either as document nodes or as Markdown, not as both.
  const { document } = await apiService.call(DOCUMENT.CREATE, {
    body: {
      organization_id: organizationId,
      space_id: spaceId,
      title: read.title || file.name.replace(/\.[^.]+$/, ""),
      ...(isDocument(read.pmJson) ? { pm_json: read.pmJson } : { markdown: read.markdown }),
      import_source_key: sourceKey,
      comments: read.comments,
    },
  });
  // The document exists by now, so what was left out is told as a notice and doesn't fail the
  // import.
  if (read.skippedImages > 0)
    toast.warning(
      i18n.t(
        "context:home.assetBrowser.importSkippedImagesDesc",
        "{{count}} 张图片未能导入，已以文字占位保留。",
        { count: read.skippedImages },
      ),
    );
  if (read.skippedMargins)
    toast.info(i18n.t("context:home.assetBrowser.importSkippedMargins", "页眉和页脚未导入。"));
  return copyOf(document);
}

/** Adds a file's pictures, only those that lie in an opened folder, too. */
async function withPictures(file: File, path: string): Promise<Blob> {
  // Cuts off what follows the last slash but keeps the slash, so a picture's name can be put right
  // behind it: "/a/b/notes.md" gives "/a/b/".
  const folder = normalizeSlashPath(path).replace(/[^/]*$/, "");
  const text = await file.text();
  // not in UTF-8: whoever reads it finds that out
  if (text.includes("\uFFFD")) return file;
  const whole = await takePicturesBeside(text, async (picture) => {
    // Outside the host, or when the read is rejected, the answer is undefined, so one lost picture
    // doesn't stop the import.
    const read = norvane()?.fileSystem?.readBinaryFile?.(folder + picture);
    return read?.then(({ data }) => toBase64(data)).catch(() => undefined);
  });
  return new Blob([whole], { type: file.type });
}

/** The one that was made of the same file before. */
export async function findImportedDocument({
  organizationId,
  sourceKey,
}: EditorCopyPlace): Promise<EditorCopy | null> {
  const query = { organization_id: organizationId, source_key: sourceKey };
  const found = await apiService.call(DOCUMENT_IMPORT.IMPORTED, { query });
  return found && copyOf(found.document);
}

/**
 * Tells document nodes from any other object the job may return; for those the Markdown is sent
 * instead.
 */
const isDocument = (text: object): text is DocumentNode => "type" in text;

/**
 * The key "trashed" is there only for a document in the trash, and "restore" within it is
 * undefined for those who may not manage it.
 */
const copyOf = ({ id, title, created_at, trashed_at, can_manage }: DocumentRecord): EditorCopy => ({
  id,
  title,
  madeAt: Date.parse(created_at),
  ...(trashed_at && {
    trashed: {
      restore: can_manage
        ? () => apiService.call(RESOURCE_TRASH.kivdoc.RESTORE(id), { method: "POST" })
        : undefined,
    },
  }),
});
