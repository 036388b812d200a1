/*
 * Draws a menu with two groups of colours, one for the letters and one for their background. The
 * editor's state decides which entry is checked in each group and how the sample on the button is
 * tinted. Choosing an entry runs a command chain on the editor, and the changed state comes back
 * through the same selector.
 */
import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Check } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type ColorSide as Side, WORD_COLORS } from "#protocol/docs/colors.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuItem, MenuLabel, MenuTrigger } from "#src/ui/menu.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { COLOR_NAMES } from "./colors.ts";
import type { SelectorProps } from "./nodeSelector.tsx";

/** Colours for the letters and for what lies behind them. */
export function ColorSelector({ editor, open, onOpenChange }: SelectorProps) {
  const { t } = useTranslation("kivdoc");
  const active = useEditorState({
    editor,
    // Both sides are read as ids rather than colour values, so they can be compared with the
    // entries of WORD_COLORS below.
    selector: () => ({ text: activeColor(editor, "text"), background: activeColor(editor, "background") }),
  });
  const names = { text: t("color.textColor", "文字颜色"), background: t("color.background", "背景颜色") };
  const label = `${names.text} / ${names.background}`;
  return (
    <Menu open={open} onOpenChange={onOpenChange}>
      <ToolbarItem>
        <MenuTrigger>
          <Button variant="ghost" aria-label={label} title={label} className="w-7 px-0">
            <Sample {...active} />
          </Button>
        </MenuTrigger>
      </ToolbarItem>
      <MenuContent className="flex gap-1" onCloseAutoFocus={(event) => event.preventDefault()}>
        {(["text", "background"] as const).map((side) => (
          <div key={side} role="group" aria-label={names[side]}>
            <MenuLabel>{names[side]}</MenuLabel>
            {WORD_COLORS.map(({ id }) => (
              <MenuItem
                key={id}
                role="menuitemradio"
                aria-checked={id === active[side]}
                icon={<Sample {...{ [side]: id }} />}
                suffix={id === active[side] && <Check size={16} aria-hidden />}
                onSelect={() => choose(editor, side, id)}
              >
                {t(COLOR_NAMES[id])}
              </MenuItem>
            ))}
          </div>
        ))}
      </MenuContent>
    </Menu>
  );
}

/**
 * The button passes both sides, a menu entry only its own. Without a background the mark gets
 * "default"; without a text colour the letter has no data-tint at all.
 */
function Sample({ text, background }: Partial<Record<Side, string>>) {
  return (
    <span className="kivdoc-colors">
      <mark data-tint={background ?? "default"}>
        <span data-tint={text} className="inline-block w-4 text-center font-semibold">
          A
        </span>
      </mark>
    </span>
  );
}

/** The first colour that holds; "default" where there is none. */
function activeColor(editor: Editor, side: Side): string {
  const mark = side === "text" ? "textStyle" : "highlight";
  // Entries that are null on this side are skipped, as they name no colour to look for. Over a
  // range, isActive wants the colour on all of the text: with three letters red and three blue
  // neither holds, and the result is "default".
  const found = WORD_COLORS.find(
    (color) => color[side] !== null && editor.isActive(mark, { color: color[side] }),
  );
  return found?.id ?? "default";
}

/**
 * Clears the side first and then sets the new colour, in one chain and so in one transaction. An
 * id that has no colour on this side ends with the clearing; the other side keeps its own.
 */
function choose(editor: Editor, side: Side, id: string): void {
  const color = WORD_COLORS.find((entry) => entry.id === id)?.[side] ?? null;
  const set = (chain: ChainedCommands) => {
    const cleared = side === "text" ? chain.unsetColor() : chain.unsetHighlight();
    if (!color) return cleared;
    return side === "text" ? cleared.setColor(color) : cleared.setHighlight({ color });
  };
  set(editor.chain().focus()).run();
}
