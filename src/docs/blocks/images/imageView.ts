/*
 * Draws an image node of the editor and keeps it in step with the node's attributes. Loading takes
 * one of two ways: an address in the text is shown directly or after the reader's consent, while a
 * file id is first exchanged for an address by the document's pictures. Either way ends in the
 * picture with its handle or in a note that takes their place. Each load raises a shared counter,
 * and an answer that arrives under an older number is dropped.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { isImageSource } from "#protocol/docs/addresses.ts";
import i18n from "#src/services/i18n.ts";
import { isOwnAddress } from "#src/ui/picture.tsx";
import { scopeOf } from "../documentScope.ts";
import { nameWhenStored } from "./addImages.ts";
import { widthHandle } from "./widthHandle.ts";
import { openImage } from "./openImage.ts";
import { isWaiting } from "./waitingPictures.ts";

interface Shown {
  url: string;
  width?: number | null;
  height?: number | null;
}

/** Pictures of other sites that the person has allowed. Loading one tells its server who reads, and when. */
const allowed = new Set<string>();

/** A picture in the text: stored with the document, or on the web. */
export const imageView = (): NodeViewRenderer => (props) => {
  const { editor, getPos } = props;
  let node: Node = props.node;
  /** Nothing that comes later may show in place of another picture. */
  let run = 0;

  const dom = document.createElement("span");
  dom.className = "kivdoc-image";
  const picture = document.createElement("img");
  picture.draggable = false;
  picture.loading = "lazy";
  picture.referrerPolicy = "no-referrer";
  const handle = widthHandle({
    picture,
    onCommit(width) {
      // The place is asked for at the end of the drag, since edits may have moved the picture; it
      // is undefined once the picture has left the text.
      const position = getPos();
      if (position === undefined) return;
      const { tr } = editor.state;
      // it stays selected
      tr.setNodeAttribute(position, "width", width).setNodeAttribute(position, "height", null);
      editor.view.dispatch(tr);
    },
  });

  function show({ url, width, height }: Shown, onFailed: () => void) {
    // Replaced at each showing, so that a failure is answered by the load that set this address.
    picture.onerror = onFailed;
    // its place is free before it has loaded
    if (width && height) Object.assign(picture, { width, height });
    // one that failed is asked for again, also at the same address
    if (picture.src !== url || (picture.complete && picture.naturalWidth === 0)) picture.src = url;
    dom.replaceChildren(picture, handle);
  }

  function tell(text: string, action?: { label: string; run: () => void }) {
    const note = document.createElement("span");
    note.className = "kivdoc-image-note";
    note.textContent = text;
    if (action) {
      const button = document.createElement("button");
      button.type = "button";
      button.textContent = action.label;
      button.addEventListener("click", action.run);
      note.append(button);
    }
    dom.replaceChildren(note);
  }

  const tellFailed = () =>
    tell(node.attrs["alt"] || i18n.t("kivdoc:image.failed", "图片无法加载"), {
      label: i18n.t("kivdoc:retry", "重试"),
      run: () => void load(true),
    });

  async function load(isAnew = false) {
    const { fileId, src } = node.attrs;
    const own = ++run;
    // An address wins over a file id when the node has both.
    if (fileId && !src) return loadStored(fileId, own, isAnew);
    const url = isImageSource(src) ? URL.parse(src) : null;
    if (!url) return tellFailed();
    if (isOwnAddress(url) || allowed.has(url.origin)) return show({ url: url.href }, tellFailed);
    // Nothing is requested from the other site before the click. The consent then holds for its
    // whole origin, in every document, until the window is reloaded.
    tell("", {
      label: i18n.t("kivdoc:image.show", "显示来自 {{host}} 的图片", { host: url.host }),
      run() {
        allowed.add(url.origin);
        void load();
      },
    });
  }

  async function loadStored(fileId: string, own: number, isAnew: boolean) {
    const scope = scopeOf(editor);
    // True means that a rename is on its way: it changes the node's fileId, and update then loads
    // the picture under the new name.
    if (scope && nameWhenStored(scope, fileId)) return;
    const pictures = scope?.pictures;
    try {
      const asset = await (isAnew ? pictures?.findAnew(fileId) : pictures?.find(fileId));
      if (own !== run) return;
      if (!asset) return tellFailed();
      // an address holds for a while only
      show(asset, () => void (isAnew ? tellFailed() : load(true)));
    } catch {
      if (own !== run) return;
      if (isWaiting(fileId)) tell(i18n.t("kivdoc:image.elsewhere", "图片还在另一台电脑上，联网后上传"));
      else tellFailed();
    }
  }

  function draw() {
    const { alt, title, width, height } = node.attrs;
    picture.alt = alt ?? "";
    picture.title = title ?? "";
    picture.style.width = width ? `${width}px` : "";
    picture.style.aspectRatio = width && height ? `${width} / ${height}` : "";
  }

  const view = (event: MouseEvent) => {
    // While the text can be edited, a single click is left for selecting the picture, and only a
    // double click opens it.
    if (event.target !== picture || (event.type === "click" && editor.isEditable)) return;
    event.preventDefault();
    openImage(editor, node.attrs, picture.src);
  };
  dom.addEventListener("click", view);
  dom.addEventListener("dblclick", view);
  draw();
  void load();

  return {
    dom,
    update(next) {
      if (next.type !== node.type) return false;
      // Read before node is replaced, to tell a new picture from a new width: dragging the handle
      // redraws without loading again.
      const { src, fileId } = node.attrs;
      node = next;
      draw();
      if (next.attrs["src"] !== src || next.attrs["fileId"] !== fileId) void load();
      return true;
    },
    selectNode: () => dom.classList.add("ProseMirror-selectednode"),
    deselectNode: () => dom.classList.remove("ProseMirror-selectednode"),
    // The editor must not take a press on a button or the handle for a click into the text.
    stopEvent: ({ target }) => target instanceof HTMLButtonElement || target === handle,
    // This view changes its own elements, which the editor would otherwise read as edits to the
    // document.
    ignoreMutation: () => true,
    // Makes answers that are still on their way stale.
    destroy: () => void run++,
  };
};
