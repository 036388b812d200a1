/*
 * Draws a toolbar button for each text mark in one table, and toggles that mark on the selection.
 * The editor's state gives the list of active marks, which decides which buttons look pressed.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Bold, Code, Italic, Strikethrough, Underline } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";

/**
 * The buttons stand in this order. Each mark is the name that the editor knows it by, used both to
 * ask whether it is active and to toggle it; a shortcut here is only handed to the button and
 * binds no key.
 */
const MARKS = [
  { mark: "bold", nameKey: "kivdoc:text.bold", icon: Bold, shortcut: "Mod+B" },
  { mark: "italic", nameKey: "kivdoc:text.italic", icon: Italic, shortcut: "Mod+I" },
  { mark: "underline", nameKey: "kivdoc:text.underline", icon: Underline, shortcut: "Mod+U" },
  { mark: "strike", nameKey: "kivdoc:text.strike", icon: Strikethrough, shortcut: undefined },
  { mark: "code", nameKey: "kivdoc:text.code", icon: Code, shortcut: "Mod+E" },
] as const;

/** Buttons that make text bold, italic, underlined, struck through, or code. */
export function TextButtons({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivdoc");
  const active = useEditorState({
    editor,
    // This builds a new array each time, but useEditorState compares results by content, so the
    // same marks don't cause another render.
    selector: () => MARKS.filter(({ mark }) => editor.isActive(mark)).map(({ mark }) => mark),
  });
  return MARKS.map(({ mark, nameKey, icon: Icon, shortcut }) => (
    <ToolbarItem key={mark}>
      <IconButton
        label={t(nameKey)}
        shortcut={shortcut}
        pressed={active.includes(mark)}
        onClick={() => editor.chain().focus().toggleMark(mark).run()}
      >
        <Icon size={16} />
      </IconButton>
    </ToolbarItem>
  ));
}
