import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, Selection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import {
  type ChatAttachmentDragData,
  parseChatAttachmentDragData,
  parseContextDragData,
} from "#src/chat/runtime/dragData.ts";
import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { drawAsPng } from "#src/files/drawAsPng.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { type DocumentScope, scopeOf } from "./documentScope.ts";
import { addHtmlFiles } from "./html/htmlBlock.ts";
import { addPictures, isDataImage, reuploadOfflineImages } from "./images/addImages.ts";
import { isHtmlUploadFile } from "./images/upload.ts";

/** What is dropped on the text becomes a part of it: pictures, pages, tables, and files of a conversation. */
export const takesDrops = Extension.create({
  name: "kivdocDrops",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        props: {
          handleDrop(view, event, _slice, isMoved) {
            const scope = scopeOf(editor);
            if (isMoved || !scope || !event.dataTransfer || !view.editable) return false;
            const at = view.posAtCoords({ left: event.clientX, top: event.clientY });
            const position = behindLine(view.state.doc, at ? at.pos : view.state.selection.from);
            // what is selected stays
            if (!view.state.selection.empty) {
              const end = Selection.near(view.state.doc.resolve(position), -1);
              view.dispatch(view.state.tr.setSelection(end));
            }
            const isTaken =
              dropTable(view, event.dataTransfer, at?.pos) ||
              handleFileRefDrop(scope, event.dataTransfer, position) ||
              dropFiles(scope, [...event.dataTransfer.files], position);
            if (isTaken) event.preventDefault();
            return isTaken;
          },
          // what comes with all of its bytes would weigh on everybody who edits the document
          transformPasted(slice) {
            let hasBytes = false;
            slice.content.descendants(({ attrs }) => void (hasBytes ||= isDataImage(attrs["src"])));
            const scope = scopeOf(editor);
            if (hasBytes && scope) setTimeout(() => void reuploadOfflineImages(scope));
            return slice;
          },
        },
      }),
    ];
  },
});

/** Whatever is dropped stands below the words: at the pointer it would tear one apart. */
function behindLine(doc: Node, position: number): number {
  const place = doc.resolve(position);
  return place.parent.isTextblock ? place.end() : position;
}

function dropTable(view: EditorView, transfer: DataTransfer, position?: number): boolean {
  const ref = parseContextDragData(transfer);
  const type = view.state.schema.nodes["kivdataBlock"];
  if (!ref || (ref.tabType !== "kivdata" && ref.type !== "table") || !type) return false;
  const viewId = ref.meta?.["viewId"];
  const block = type.create({
    tableId: ref.resourceId,
    viewId: typeof viewId === "string" ? viewId : null,
    title: ref.label || i18n.t("context:label.untitledTable", "未命名表格"),
  });
  const { doc, tr } = view.state;
  const place = doc.resolve(position ?? doc.content.size);
  view.dispatch(tr.insert(place.depth > 0 ? place.after() : place.pos, block));
  return true;
}

/** A picture or page that went with a message. The document gets a file of its own. */
function handleFileRefDrop(scope: DocumentScope, transfer: DataTransfer, position: number): boolean {
  const ref = parseChatAttachmentDragData(transfer);
  if (!ref) return false;
  readFile(ref).then(
    (file) => dropFiles(scope, [file], position) || tellUnsupported(),
    (error: unknown) => {
      const title = i18n.t("kivdoc:imageInsertFailed", "插入图片失败");
      toast.error(title, { title, description: failureText(error, ref.name) });
    },
  );
  return true;
}

async function readFile({ name, file_id: fileId, mime_type: type }: ChatAttachmentDragData): Promise<File> {
  const file = new File([await fetchAttachmentBuffer({ url: "", fileId })], name, { type });
  if (type !== "image/svg+xml") return file;
  const png = await rasterizeSvgToPng(file);
  return png ? new File([png], name.replace(/\.svg$/i, ".png"), { type: png.type }) : file;
}

/** Other programs, to which the document is exported, know no drawings. */
async function rasterizeSvgToPng(svg: Blob): Promise<Blob | undefined> {
  const address = URL.createObjectURL(svg);
  try {
    return await drawAsPng(address, 2, "#ffffff");
  } catch {
    return undefined;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/**
 * Takes dropped files into a text; false when there is nothing among them that can stand in one: such files open in
 * tabs.
 */
function dropFiles(scope: DocumentScope, files: readonly File[], position: number): boolean {
  const pages = files.filter(isHtmlUploadFile);
  const pictures = files.filter(({ type }) => type.startsWith("image/"));
  if (pages.length > 0) {
    if (pages.length < files.length)
      toast.info(i18n.t("kivdoc:htmlBlock.dropMixedIgnored", "仅插入了 HTML 文件，已忽略同批拖入的其它文件"));
    void addHtmlFiles(scope, pages, position);
  } else if (pictures.length > 0) addPictures(scope, pictures, position);
  return pages.length > 0 || pictures.length > 0;
}

const tellUnsupported = () =>
  void toast.error(i18n.t("kivdoc:imageTypeNotSupported", "不支持的文件类型，请上传图片文件"));
