/*
 * Shows a toolbar button with a small form that sets, changes or removes the link at the
 * selection. The popover reads the address from the editor and passes it to the form, which keeps
 * a draft of its own. The editor changes only when the form is confirmed or the link removed, and
 * the popover closes after that.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Check, Link, Unlink } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { parseLinkInput } from "#protocol/slides/links.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";

/** Links words to an address on the web, or to another page of the deck. */
export function LinkPopover({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivslide");
  const [isOpen, setOpen] = useState(false);
  const href = useEditorState({
    editor,
    // Selecting the address alone means that typing elsewhere in the text doesn't draw the button
    // again.
    selector: () => (editor.getAttributes("link")["href"] as string | undefined) ?? "",
  });
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <ToolbarItem>
        <PopoverTrigger>
          <IconButton label={t("toolbar.link")} pressed={Boolean(href)}>
            <Link size={16} />
          </IconButton>
        </PopoverTrigger>
      </ToolbarItem>
      <PopoverContent
        align="center"
        className="w-auto p-1"
        data-canvas-ui="true"
        onCloseAutoFocus={(event) => event.preventDefault()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        <LinkForm editor={editor} href={href} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}

interface LinkFormProps {
  editor: Editor;
  /**
   * Empty when the selection has no link; the form then has no button to remove one.
   */
  href: string;
  onClose: () => void;
}

function LinkForm({ editor, href, onClose }: LinkFormProps) {
  const { t } = useTranslation("kivslide");
  // Shows "#page-2" as "page-2"; a hash before anything else stays. This is only the starting
  // value, and a later change of href doesn't overwrite what is typed.
  const [typed, setTyped] = useState(href.replace(/^#(?=page-)/, ""));
  const remove = () => {
    // Stretches the selection to the whole link first; with only some of its words selected, the
    // others would stay linked.
    editor.chain().focus().extendMarkRange("link").unsetLink().run();
    onClose();
  };
  const confirm = () => {
    // An emptied field removes the link.
    if (!typed.trim()) return remove();
    const link = parseLinkInput(typed);
    // Input that can't be read as a link leaves the form open, with the typed words still there.
    if (!link) return;
    const onTheWeb = { target: "_blank", rel: "noopener" };
    // Null has to be given here: if the two were left out, the link extension would fill in its
    // defaults, which open a new tab.
    const attributes = link.type === "web" ? onTheWeb : { target: null, rel: null };
    editor
      .chain()
      .focus()
      .extendMarkRange("link")
      .unsetLink()
      .setLink({ href: link.href, ...attributes })
      .run();
    onClose();
  };
  return (
    <form
      className="flex items-center gap-1"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        confirm();
      }}
    >
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the field is all that there is
        autoFocus
        size="small"
        boxClassName="w-55"
        aria-label={t("toolbar.link")}
        placeholder={t("link.placeholder")}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
      />
      <IconButton type="submit" label={t("link.confirm")}>
        <Check size={16} />
      </IconButton>
      {href && (
        <IconButton label={t("link.remove")} onClick={remove}>
          <Unlink size={16} />
        </IconButton>
      )}
    </form>
  );
}
