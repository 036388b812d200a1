/*
 * Shows the speaker's notes to one page in a popover anchored to that page's tile. The id is
 * looked up in the deck's store, and the index found there leads to the notes, to the tile and to
 * the number in the title. What is typed goes to the store through SpeakerNotesEditor and comes
 * back from there as its value.
 */
import { X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { SpeakerNotesEditor } from "./speakerNotesEditor.tsx";

export interface PageNotesProps {
  /** The id of the page, since others may move it meanwhile. */
  pageId: string | null;
  canEdit: boolean;
  /** The row in which the page stands. */
  row: React.RefObject<HTMLDivElement | null>;
  onClose: () => void;
}

/** The notes to a page, above its picture. */
export function PageNotes({ pageId, canEdit, row, onClose }: PageNotesProps) {
  const { t } = useTranslation("kivslide");
  const kit = useKitTexts();
  // A missing deck, a null id and a page deleted meanwhile all give -1, which keeps the popover
  // shut and makes the notes an empty string. If the page moves from third to first, index goes
  // from 2 to 0.
  const index = useSlideEditorStore(
    ({ presentation }) => presentation?.pages.findIndex(({ id }) => id === pageId) ?? -1,
  );
  const remark = useSlideEditorStore(({ presentation }) => presentation?.pages[index]?.remark ?? "");
  const tile = {
    current: {
      // Looks the tile up at each measuring, so that a redrawn tile is still found; where none has
      // this index, the whole row is measured.
      getBoundingClientRect: () =>
        (row.current?.querySelector(`[data-page-index="${index}"]`) ?? row.current!).getBoundingClientRect(),
    },
  };
  const title = t("page.notes", "第 {{index}} 页的备注", { index: index + 1 });
  return (
    <Popover open={index >= 0} onOpenChange={(open) => !open && onClose()}>
      <PopoverAnchor virtualRef={tile} />
      <PopoverContent
        side="top"
        align="start"
        aria-label={title}
        className="w-80 p-0"
        onOpenAutoFocus={(event) => event.preventDefault()}
      >
        <header className="flex h-8 items-center pr-1.5 pl-3">
          <h3 className="min-w-0 flex-1 truncate text-sm font-semibold text-muted">{title}</h3>
          <IconButton size="small" label={kit("common.close")} onClick={onClose}>
            <X size={14} />
          </IconButton>
        </header>
        <div className="h-28 px-3 pb-3">
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- a press has asked for the notes */}
          <SpeakerNotesEditor value={remark} pageIndex={index} compact autoFocus readOnly={!canEdit} />
        </div>
      </PopoverContent>
    </Popover>
  );
}
