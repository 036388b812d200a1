/*
 * Edits the notes of one page and keeps two people from writing them at once. A keystroke runs
 * through write, which saves an undo snapshot if none was taken since the field got focus, claims
 * the page by setting notesPageId in the store, and then stores the text. The claims of others
 * arrive as peers, and a peer's claim on this page makes the field read-only and shows that
 * person's name. The claim ends after a pause, on blur and on unmounting.
 */
import { PencilLine } from "lucide-react";
import { useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { collabUserColor } from "#src/realtime/collabDocument.ts";
import { cx } from "#src/ui/className.ts";
import { BareTextarea, CONTROL_BOX } from "#src/ui/input.tsx";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";

export interface SpeakerNotesEditorProps {
  value: string;
  pageIndex: number;
  /** Whether the editor fills its box and scrolls, in place of growing with the text. */
  compact?: boolean;
  autoFocus?: boolean;
  readOnly?: boolean;
}

const [MIN_HEIGHT, MAX_HEIGHT] = [60, 300];
/** After how long a pause others may go on with the notes. */
const PAUSE_MS = 3_000;

/**
 * What the speaker reads on a page. All that is written until the field is left is one step to undo. Notes go as a whole,
 * so that only one person writes there at a time.
 */
export function SpeakerNotesEditor({
  value,
  pageIndex,
  compact = false,
  autoFocus = false,
  readOnly = false,
}: SpeakerNotesEditorProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const { store, history } = deck;
  const pageId = useSlideEditorStore(({ presentation }) => presentation?.pages[pageIndex]?.id);
  const isWriting = useSlideEditorStore(({ notesPageId }) => notesPageId === pageId);
  const others = useStore(canvasToolsOf(deck).live, ({ peers }) => peers);
  // One's own claim comes first: while it holds, no peer can turn the field read-only in the
  // middle of a word. The test for undefined matters when the page is missing, since pageId is
  // then undefined too and would match each peer who writes no notes.
  const writer = isWriting ? undefined : others.find(({ notes }) => notes !== undefined && notes === pageId);
  const field = useRef<HTMLTextAreaElement>(null);
  // Whether the current stay in the field already has its undo snapshot. Focus resets it, the
  // pause does not, so typing on after a pause without leaving the field joins the same step.
  const hasStep = useRef(false);
  useLayoutEffect(() => {
    if (compact || !field.current) return;
    // The height must be dropped first, because scrollHeight never gets smaller than the field
    // itself and the box could not shrink. A text 40 high then gives 60, one of 180 gives 180, and
    // one of 500 gives 300 and scrolls. A layout effect does this before painting, so the zero is
    // not seen.
    field.current.style.height = "0";
    const height = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, field.current.scrollHeight));
    field.current.style.height = `${height}px`;
  }, [value, compact]);
  useLayoutEffect(() => {
    if (!autoFocus) return;
    field.current?.focus();
    // whoever opens notes goes on with them
    field.current?.setSelectionRange(Infinity, Infinity);
  }, [autoFocus]);

  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  const endWriting = useCallback(() => {
    // Without this, a timer left over from earlier typing could end a claim made later.
    clearTimeout(pause.current);
    store.setState({ notesPageId: null });
  }, [store]);
  // Gives the claim back when the editor goes away, since a field that is removed can't be relied
  // on to report a blur.
  useEffect(() => endWriting, [endWriting]);

  const write = (text: string) => {
    const { presentation, updatePageRemark } = store.getState();
    if (!presentation) return;
    // Must come before updatePageRemark, as the snapshot has to hold the pages without the new
    // text.
    if (!hasStep.current) history.getState().pushSnapshot(presentation.pages);
    hasStep.current = true;
    clearTimeout(pause.current);
    // Each keystroke starts the wait anew, so the claim lasts until three seconds after the last
    // one.
    pause.current = setTimeout(endWriting, PAUSE_MS);
    store.setState({ notesPageId: pageId ?? null });
    updatePageRemark(pageIndex, text);
  };
  return (
    <div className={cx("relative", compact && "h-full")}>
      <BareTextarea
        ref={field}
        value={value}
        readOnly={readOnly || writer !== undefined}
        aria-label={t("property.remark", "备注")}
        placeholder={readOnly ? undefined : t("property.remarkPlaceholder", "添加演讲备注…")}
        className={cx(
          "block w-full placeholder:text-faint",
          compact
            ? "h-full resize-none bg-transparent outline-none"
            : `${CONTROL_BOX} max-h-[300px] resize-y px-2 py-1`,
        )}
        onChange={(event) => write(event.target.value)}
        onFocus={() => (hasStep.current = false)}
        onBlur={endWriting}
      />
      {writer && (
        <span
          role="status"
          className="pointer-events-none absolute right-1 bottom-1 flex animate-pop items-center gap-1 rounded-[4px] px-1.5 text-xs text-white"
          style={{ background: writer.userColor || collabUserColor(writer.userId) }}
        >
          {writer.userName}
          <PencilLine size={11} aria-hidden />
        </span>
      )}
    </div>
  );
}
