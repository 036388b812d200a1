import { create } from "zustand";
import { createElementId } from "#protocol/slides/ids.ts";
import type { Presentation, SlideFont, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { projectThemeToSlideTheme } from "#protocol/slides/record.ts";
import { isRecord, text } from "#protocol/values.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { fontsFor, projectFonts } from "../fonts/deckFonts.ts";

/** What something that was copied needs of its deck to look the same in another one. */
export interface CopiedFrom {
  /** The deck from which it was copied; missing where nobody has said it. */
  deckId?: string | undefined;
  theme: SlideTheme;
  fonts: SlideFont[];
}

export const copiedFrom = (
  { id: deckId, theme, fonts }: Presentation,
  copied: Pick<SlidePage, "elements">,
): CopiedFrom => ({ deckId, theme, fonts: fontsFor(copied, fonts) });

/** Reads where copied things come from, as the clipboard of the system says it, in which anybody may have written. */
export const readCopiedFrom = ({
  deckId,
  theme,
  fonts,
}: Readonly<Record<string, unknown>>): CopiedFrom | undefined =>
  isRecord(theme)
    ? { deckId: text(deckId), theme: projectThemeToSlideTheme(theme), fonts: projectFonts(fonts) }
    : undefined;

interface CopiedPage {
  page: SlidePage | null;
  from: CopiedFrom | null;
  /** The copy's id, which tells it from what was copied in another window. */
  id: string;
}

/** A copied page, for all decks that are open. */
export const useSlidePageClipboard = create<CopiedPage>(() => ({ page: null, from: null, id: "" }));
registerStoreReset("slides:pageClipboard", useSlidePageClipboard);

export const keepCopiedPage = (page: SlidePage, from: CopiedFrom, id: string = createElementId()): void =>
  useSlidePageClipboard.setState({ page, from, id });
