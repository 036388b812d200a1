/*
 * Shows the tools for the words in a Tiptap editor and runs what is chosen. `stateOf` reads the
 * editor into a plain object, `useEditorState` renders the toolbar again when that object changes,
 * and the controls draw themselves from it. A choice goes to the editor as a command, and its
 * result comes back by the same path, so the toolbar keeps no copy of the formatting. Where words
 * or paragraphs say nothing of their own, `defaults` fill in.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import {
  AlignCenter,
  AlignJustify,
  AlignLeft,
  AlignRight,
  Bold,
  Ellipsis,
  Italic,
  List,
  ListOrdered,
  type LucideIcon,
  Strikethrough,
  Underline,
} from "lucide-react";
import type { ReactNode, RefObject } from "react";
import { useTranslation } from "react-i18next";
import type { TextKey } from "#src/locales/textKey.ts";
import { IconButton } from "#src/ui/button.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { ToolbarItem, ToolbarLine } from "#src/ui/toolbar.tsx";
import { ElementToolbar, Tool } from "../../elements/elementToolbar.tsx";
import { indent, isBold, paragraphStyle, styleParagraphs, styleWords, toggleBold } from "../commands.ts";
import { FontPicker } from "../../fonts/fontPicker.tsx";
import { FONT_SIZES } from "../fontSizes.ts";
import { firstFontFamily } from "../looseText.ts";
import { LinkPopover } from "./linkPopover.tsx";
import { TextColorPopover } from "./textColorPopover.tsx";
import { ToolbarDropdown } from "./toolbarDropdown.tsx";

/** How words look that say nothing of their own. */
export interface TextDefaults {
  fontName?: string | undefined;
  /** The size of letters, in points. */
  fontSize?: number | undefined;
  /**
   * Counts as false when left out. The state of the bold button and its command both start from
   * it.
   */
  isBold?: boolean;
  /**
   * Stands in for paragraphs without an alignment of their own; without it they count as left.
   */
  align?: string | undefined;
}

export interface TextToolbarProps {
  editor: Editor;
  anchorRef: RefObject<Element | null>;
  defaults: TextDefaults;
  /** Further tools, for what the words stand in. */
  children?: ReactNode;
}

/**
 * The first entry also lends its icon and name to the menu's button when the current alignment is
 * none of these, so left has to stay first.
 */
export const ALIGNMENTS = [
  { align: "left", name: "kivslide:toolbar.alignLeft", icon: AlignLeft },
  { align: "center", name: "kivslide:toolbar.alignCenter", icon: AlignCenter },
  { align: "right", name: "kivslide:toolbar.alignRight", icon: AlignRight },
  { align: "justify", name: "kivslide:toolbar.alignJustify", icon: AlignJustify },
] as const satisfies { align: string; name: TextKey; icon: LucideIcon }[];
/**
 * Strings, because they are compared strictly with what the paragraph holds: "1.5" is checked for
 * "1.5", but not for "1.50".
 */
const LINE_HEIGHTS = ["1", "1.15", "1.25", "1.5", "1.75", "2", "2.5", "3"];
/**
 * `null` means no spacing of its own. Words without one give undefined in `stateOf`, which the
 * menu turns into `null` before comparing, so that the default entry is checked.
 */
const SPACINGS = [
  { value: "-0.5px", name: "kivslide:letterSpacing.tight" },
  { value: null, name: "kivslide:letterSpacing.default" },
] as const satisfies { value: string | null; name: TextKey }[];
/**
 * These serve as value and label at once and need no translation.
 */
const WIDER = ["1px", "2px", "3px", "5px"];

/** What can be done with the words that somebody writes on a page. */
export function TextToolbar({ editor, anchorRef, defaults, children }: TextToolbarProps) {
  const { t } = useTranslation();
  const kit = useKitTexts();
  // The editor is one object that changes inside, and one made by `useTextEditing` doesn't render
  // again on transactions. Without this subscription the buttons would go on showing the
  // formatting of an earlier selection.
  const now = useEditorState({ editor, selector: () => stateOf(editor, defaults) });
  // The words' own size goes before the default. A default of 18 becomes "18pt", the form that the
  // list's values have, so its entry is marked. With neither, or a default of 0, this is empty and
  // the dropdown shows its dash.
  const size = now.size ?? (defaults.fontSize ? `${defaults.fontSize}pt` : "");
  const toggles = [
    {
      name: "kivslide:toolbar.bold",
      icon: Bold,
      shortcut: "Mod+B",
      isOn: now.bold,
      // Gets the same default as `isBold` in `stateOf`, so that the button's look and its effect
      // agree on what unmarked words are.
      run: () => toggleBold(editor, defaults.isBold ?? false),
    },
    {
      name: "kivslide:toolbar.italic",
      icon: Italic,
      shortcut: "Mod+I",
      isOn: now.italic,
      // `focus()` brings the keyboard back from the button to the text, so that the person can
      // write on right after the press.
      run: () => editor.chain().focus().toggleItalic().run(),
    },
    {
      name: "kivslide:toolbar.underline",
      icon: Underline,
      shortcut: "Mod+U",
      isOn: now.underline,
      run: () => editor.chain().focus().toggleUnderline().run(),
    },
    {
      name: "kivslide:toolbar.strikethrough",
      icon: Strikethrough,
      shortcut: undefined,
      isOn: now.strike,
      run: () => editor.chain().focus().toggleStrike().run(),
    },
  ] as const;
  const lists = [
    {
      name: "kivslide:toolbar.bulletList",
      icon: List,
      isOn: now.bulletList,
      run: () => editor.chain().focus().toggleBulletList().run(),
    },
    {
      name: "kivslide:toolbar.orderedList",
      icon: ListOrdered,
      isOn: now.orderedList,
      run: () => editor.chain().focus().toggleOrderedList().run(),
    },
  ] as const;
  // Only for the button's icon and name. With an alignment such as "start" the button shows left,
  // yet no entry of the menu is checked, because the entries compare with `now.align` itself.
  const aligned = ALIGNMENTS.find(({ align }) => align === now.align) ?? ALIGNMENTS[0];

  return (
    <ElementToolbar anchorRef={anchorRef} label={t("kivslide:element.type.text")}>
      <FontPicker
        size="small"
        variant="ghost"
        className="w-28"
        value={now.font ?? defaults.fontName ?? ""}
        onChange={(font) => styleWords(editor, { fontFamily: font || null })}
      />
      <ToolbarDropdown
        title={t("kivslide:toolbar.fontSize")}
        width={60}
        value={size}
        displayText={size.replace(/pt$/, "")}
        items={FONT_SIZES.map((points) => ({ value: `${points}pt`, label: String(points) }))}
        onChange={(fontSize) => styleWords(editor, { fontSize })}
      />
      <ToolbarLine />
      {toggles.map(({ name, isOn, run, ...rest }) => (
        <Tool key={name} label={t(name)} pressed={isOn} onClick={run} {...rest} />
      ))}
      <TextColorPopover editor={editor} />
      <LinkPopover editor={editor} />
      <ToolbarLine />
      <ToolMenu label={t(aligned.name)} icon={aligned.icon}>
        <MenuEntries
          entries={ALIGNMENTS.map(({ align, name, icon: Icon }) => ({
            label: t(name),
            icon: <Icon size={16} />,
            checked: align === now.align,
            exclusive: true,
            onSelect: () => styleParagraphs(editor, { textAlign: align }),
          }))}
        />
      </ToolMenu>
      {lists.map(({ name, icon, isOn, run }) => (
        <Tool key={name} label={t(name)} icon={icon} pressed={isOn} onClick={run} />
      ))}
      <ToolMenu label={kit("common.more")} icon={Ellipsis}>
        <MenuEntries
          entries={[
            { label: t("kivslide:toolbar.indent"), onSelect: () => indent(editor, 1) },
            { label: t("kivslide:toolbar.outdent"), onSelect: () => indent(editor, -1) },
            "separator",
            {
              label: t("kivslide:toolbar.lineHeight"),
              entries: LINE_HEIGHTS.map((lineHeight) => ({
                label: lineHeight,
                checked: lineHeight === now.lineHeight,
                exclusive: true,
                // Line height belongs to paragraphs, as alignment does, whereas letter spacing,
                // font and size go to the words.
                onSelect: () => styleParagraphs(editor, { lineHeight }),
              })),
            },
            {
              label: t("kivslide:toolbar.letterSpacing"),
              entries: [
                ...SPACINGS.map(({ value, name }) => ({ value, label: t(name) })),
                ...WIDER.map((value) => ({ value, label: value })),
              ].map(({ value, label }) => ({
                label,
                checked: value === (now.letterSpacing ?? null),
                exclusive: true,
                onSelect: () => styleWords(editor, { letterSpacing: value }),
              })),
            },
            "separator",
            {
              label: t("kivslide:toolbar.superscript"),
              checked: now.superscript,
              // Superscript and subscript are switches rather than one choice among several, so
              // they carry no `exclusive`, and choosing a checked one takes it off.
              onSelect: () => editor.chain().focus().toggleMark("superscript").run(),
            },
            {
              label: t("kivslide:toolbar.subscript"),
              checked: now.subscript,
              onSelect: () => editor.chain().focus().toggleMark("subscript").run(),
            },
          ]}
        />
      </ToolMenu>
      {children}
    </ElementToolbar>
  );
}

interface ToolMenuProps {
  label: string;
  /**
   * The component itself, not an element, so that `ToolMenu` sets its size.
   */
  icon: LucideIcon;
  children: ReactNode;
}

/**
 * A toolbar button that opens a menu with `children` in it. The button shows nothing but an icon,
 * so `label` has to say what it is for.
 */
export const ToolMenu = ({ label, icon: Icon, children }: ToolMenuProps) => (
  <Menu>
    <ToolbarItem>
      <MenuTrigger>
        <IconButton label={label}>
          <Icon size={16} />
        </IconButton>
      </MenuTrigger>
    </ToolbarItem>
    <MenuContent data-canvas-ui="true">{children}</MenuContent>
  </Menu>
);

/**
 * Reads what holds at the selection. Font and size stay undefined where the words have none, so
 * that the toolbar can put the default there, while alignment and bold take their defaults in
 * already.
 */
function stateOf(editor: Editor, defaults: TextDefaults) {
  // Without a `textStyle` mark at the selection this is an empty object, and each value read from
  // it is undefined.
  const words = editor.getAttributes("textStyle") as Record<string, string | null>;
  // The name is trimmed before its quotes go, because the pattern looks for them only at the very
  // ends: with a space left after `"Inter"`, the closing quote would stay.
  const family = words["fontFamily"];
  return {
    font: family
      ? firstFontFamily(family)
          .trim()
          .replace(/^["']|["']$/g, "")
      : undefined,
    size: words["fontSize"] ?? undefined,
    letterSpacing: words["letterSpacing"] ?? undefined,
    align: paragraphStyle(editor, "textAlign") ?? defaults.align ?? "left",
    lineHeight: paragraphStyle(editor, "lineHeight"),
    bold: isBold(editor, defaults.isBold ?? false),
    italic: editor.isActive("italic"),
    underline: editor.isActive("underline"),
    strike: editor.isActive("strike"),
    bulletList: editor.isActive("bulletList"),
    orderedList: editor.isActive("orderedList"),
    superscript: editor.isActive("superscript"),
    subscript: editor.isActive("subscript"),
  };
}
