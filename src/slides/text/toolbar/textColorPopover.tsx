/*
 * Shows a toolbar button whose popover colours the selected words or what lies behind them. The
 * editor holds the state: colour, theme slot and highlight are read from it, and a click on a
 * swatch goes back to it as a command. A theme colour is written together with its slot, and a
 * plain one clears the slot, so the words no longer count as themed.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Baseline } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { styleWords } from "../commands.ts";
import { ColorSwatches, ThemeSwatches } from "./colorSwatches.tsx";
import { HIGHLIGHT_COLORS, TEXT_COLORS } from "./textColors.ts";

/** The colour of words, and what lies behind them. */
export function TextColorPopover({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivslide");
  const { color, slot, highlight } = useEditorState({
    editor,
    // Themed words have both a slot and a colour. With a slot, the plain swatches get "-" as their
    // choice, so none of them looks pressed even if its colour is the same.
    selector: () => ({
      color: (editor.getAttributes("textStyle")["color"] as string | null) ?? "",
      slot: editor.getAttributes("textStyle")["themeColorKey"] as string | null,
      highlight: (editor.getAttributes("highlight")["color"] as string | null) ?? "",
    }),
  });
  return (
    <Popover>
      <ToolbarItem>
        <PopoverTrigger>
          <IconButton label={t("toolbar.fontColor")}>
            <Baseline size={16} style={color ? { color } : undefined} />
          </IconButton>
        </PopoverTrigger>
      </ToolbarItem>
      <PopoverContent className="flex w-65 flex-col gap-3" data-canvas-ui="true">
        <ThemeSwatches
          chosen={slot}
          onChoose={(themeColorKey, chosen) => styleWords(editor, { color: chosen, themeColorKey })}
        />
        <ColorSwatches
          title={t("color.textColors")}
          colors={TEXT_COLORS}
          chosen={slot ? "-" : color}
          onChoose={(chosen) => styleWords(editor, { color: chosen || null, themeColorKey: null })}
        />
        <ColorSwatches
          title={t("color.highlightColors")}
          colors={HIGHLIGHT_COLORS}
          chosen={highlight}
          onChoose={(chosen) => {
            // The highlight is a mark apart from the text style, so it has its own commands; focus
            // returns to the words first.
            const chain = editor.chain().focus();
            // An empty choice takes the mark away instead of setting one without a colour.
            (chosen ? chain.setHighlight({ color: chosen }) : chain.unsetHighlight()).run();
          }}
        />
      </PopoverContent>
    </Popover>
  );
}
