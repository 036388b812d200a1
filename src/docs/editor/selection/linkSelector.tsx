/*
 * Puts a button for links in the toolbar, and behind it a small form that sets, changes or removes
 * one. The parent holds whether the popover is open, and the form asks it to close once a command
 * has run. The address of the current link decides whether the button looks pressed, what the
 * field begins with, and whether the form offers removal or setting.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Check, Link, Unlink } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { normalizeLink } from "./links.ts";
import type { SelectorProps } from "./nodeSelector.tsx";

/** Makes a link of the selected words, changes it or takes it away. */
export function LinkSelector({ editor, open, onOpenChange }: SelectorProps) {
  const { t } = useTranslation("kivdoc");
  const address = useEditorState({ editor, selector: () => addressOf(editor) });
  const label = t("link.label", "链接");
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <ToolbarItem>
        <PopoverTrigger>
          <IconButton label={label} shortcut="Mod+Shift+K" pressed={Boolean(address)}>
            <Link size={16} />
          </IconButton>
        </PopoverTrigger>
      </ToolbarItem>
      <PopoverContent className="w-72 p-1" onCloseAutoFocus={(event) => event.preventDefault()}>
        <LinkForm editor={editor} address={address} onClose={() => onOpenChange(false)} />
      </PopoverContent>
    </Popover>
  );
}

interface LinkFormProps {
  editor: Editor;
  address: string;
  onClose: () => void;
}

function LinkForm({ editor, address, onClose }: LinkFormProps) {
  const { t } = useTranslation("kivdoc");
  // The address is only the first value: a later change of it doesn't overwrite what is being
  // typed. While both are equal the button removes the link, and after the first edit it sets one.
  const [typed, setTyped] = useState(address);
  const field = useRef<HTMLInputElement>(null);
  // Runs once after mounting, so that typing or pasting replaces the old address at once.
  useEffect(() => field.current?.select(), []);
  const submit = () => {
    const href = normalizeLink(typed);
    if (!href) return;
    // Widening to the whole link first keeps a change made from a part of it from splitting it
    // into two links. Where there is no link, the selection stays as it is.
    editor.chain().focus().extendMarkRange("link").setLink({ href }).run();
    onClose();
  };
  const remove = () => {
    editor.chain().focus().extendMarkRange("link").unsetLink().run();
    onClose();
  };
  return (
    <form
      className="flex items-center gap-1"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        submit();
      }}
    >
      <Input
        ref={field}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the field is all that there is
        autoFocus
        aria-label={t("link.placeholder", "粘贴或输入链接地址")}
        placeholder={t("link.placeholder", "粘贴或输入链接地址")}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
      />
      {address && typed === address ? (
        <IconButton label={t("link.remove", "移除链接")} onClick={remove}>
          <Unlink size={16} />
        </IconButton>
      ) : (
        <IconButton type="submit" label={t("link.set", "设为链接")}>
          <Check size={16} />
        </IconButton>
      )}
    </form>
  );
}

/**
 * Without a link the attributes have no href, and "" stands for that.
 */
const addressOf = (editor: Editor) => String(editor.getAttributes("link").href ?? "");
