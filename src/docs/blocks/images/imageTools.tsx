/*
 * Gives the toolbar its buttons for the picture selected in the editor. Nothing about the
 * selection is kept between clicks: viewing, resizing and downloading read it at the click through
 * one helper, and do nothing unless a whole node is selected and an img is drawn for it. Removing
 * goes by the editor's own selection instead.
 */
import type { Editor } from "@tiptap/core";
import { NodeSelection } from "@tiptap/pm/state";
import { Download, Maximize2, RectangleHorizontal, Square, Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { downloadUrlWithToasts } from "#src/files/downloadFile.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { openImage } from "./openImage.ts";
import { isWaiting } from "./waitingPictures.ts";

/** The tools for the selected picture. */
export function ImageTools({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivdoc");
  const selected = () => {
    const { selection } = editor.state;
    const shown = editor.view.nodeDOM(selection.from);
    const picture = shown instanceof HTMLElement ? shown.querySelector("img") : null;
    return selection instanceof NodeSelection && picture
      ? { attrs: selection.node.attrs, picture }
      : undefined;
  };
  const setWidth = (part: number) => {
    // The width is a share of the nearest text block, fixed in pixels at the click: half of a
    // paragraph 640 wide gives 320, and stays 320 when the window changes. The height is cleared
    // because the old one belongs to the old width.
    const room = selected()?.picture.closest("p, li, td, th, h1, h2, h3")?.clientWidth;
    if (room)
      editor
        .chain()
        .updateAttributes("image", { width: Math.round(room * part), height: null })
        .focus()
        .run();
  };
  const view = () => {
    const image = selected();
    if (image) openImage(editor, image.attrs, image.picture.src);
  };
  const download = () => {
    const { attrs, picture } = selected() ?? {};
    if (!attrs || !picture) return;
    // A "local:" id is not the server's name for a file, so it is left out.
    const fileId = isWaiting(attrs["fileId"]) ? undefined : (attrs["fileId"] ?? undefined);
    void downloadUrlWithToasts({ url: picture.src, fileId }, attrs["alt"] || "image.png");
  };
  const tools = [
    { label: t("image.view", "查看大图"), Icon: Maximize2, run: view },
    { label: t("image.half", "一半宽度"), Icon: Square, run: () => setWidth(0.5) },
    { label: t("image.whole", "整行宽度"), Icon: RectangleHorizontal, run: () => setWidth(1) },
    { label: t("image.download", "下载图片"), Icon: Download, run: download },
    {
      label: t("image.remove", "删除图片"),
      Icon: Trash2,
      run: () => editor.chain().deleteSelection().focus().run(),
    },
  ];
  return tools.map(({ label, Icon, run }) => (
    <ToolbarItem key={label}>
      <IconButton label={label} onClick={run}>
        <Icon size={16} />
      </IconButton>
    </ToolbarItem>
  ));
}
