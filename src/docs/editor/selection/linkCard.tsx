/*
 * Shows where the link at the caret leads, with one button that opens the address and one that
 * starts editing. The address comes from the editor's state, and an empty string means there is
 * nothing to show, which hides the box. Opening goes through the function in LinkContext, while
 * editing selects the link and leaves the rest to the parent's onEdit.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { ExternalLink, Pencil } from "lucide-react";
import { type RefObject, use } from "react";
import { useTranslation } from "react-i18next";
import { useResourceName } from "#src/opening/resourceName.ts";
import { shownAddress } from "#src/services/shownAddress.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { SelectionBox } from "./docBubbleMenu.tsx";

interface LinkCardProps {
  editor: Editor;
  boundaryRef: RefObject<HTMLElement | null>;
  onEdit: () => void;
}

/** Where the link at the caret leads. */
export function LinkCard({ editor, boundaryRef, onEdit }: LinkCardProps) {
  const { t } = useTranslation("kivdoc");
  const open = use(LinkContext);
  const address = useEditorState({
    editor,
    // An editor that can't be written in and a selection with words in it give "", just as a
    // missing link does.
    selector: () =>
      editor.isEditable && editor.state.selection.empty
        ? String(editor.getAttributes("link").href ?? "")
        : "",
  });
  const name = useResourceName(address, shownAddress(address));
  return (
    <SelectionBox
      editor={editor}
      isShown={address !== ""}
      isKept={false}
      boundaryRef={boundaryRef}
      label={t("link.label", "链接")}
      className="max-w-80"
    >
      <ToolbarItem>
        <Button
          variant="ghost"
          icon={<ExternalLink size={14} aria-hidden className="text-muted" />}
          title={address}
          className="px-2"
          onClick={() => open(address)}
        >
          <span className="truncate">{name}</span>
        </Button>
      </ToolbarItem>
      <ToolbarItem>
        <IconButton
          label={t("link.edit", "编辑链接")}
          onClick={() => {
            // The link is selected whole before onEdit runs, since a caret alone selects no words
            // for the link form to work on. The selection is then no longer empty, so this card
            // goes away.
            editor.commands.extendMarkRange("link");
            onEdit();
          }}
        >
          <Pencil size={14} />
        </IconButton>
      </ToolbarItem>
    </SelectionBox>
  );
}
