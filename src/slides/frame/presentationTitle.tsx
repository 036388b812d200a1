/*
 * Shows the deck's name and turns it into a field while it is being changed, with the state of
 * saving beside the name. The local state written decides which of the two is shown: null means
 * reading, a string is the text in the field. A press or renamePresentation begins the writing,
 * Enter and blur commit it to the store, and Escape drops it. SaveStatus reads the store by itself
 * and is hidden while the field is open.
 */
import { Check, CircleAlert } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { isFocusLost } from "#src/ui/focus.ts";
import { typedKey } from "#src/ui/ime.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { Deck } from "../store/deck.ts";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";

const MAX_LENGTH = 200;

/**
 * Holds, for each deck, the function that opens its field, put there by the mounted title. The
 * weak keys don't keep a deck alive. Without an editable title there is no entry, and
 * renamePresentation does nothing.
 */
const fields = new WeakMap<Deck, () => void>();

/** Leads to the field with the deck's name, for whoever offers it elsewhere. */
export const renamePresentation = (deck: Deck): void => fields.get(deck)?.();

/** What the deck is called, which a press changes, and whether it is saved. */
export function PresentationTitle({ canEdit }: { canEdit: boolean }) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const stored = useSlideEditorStore(({ presentation }) => presentation?.name);
  const name = stored || t("untitled", "未命名演示文稿");
  const [written, setWritten] = useState<string | null>(null);
  /** The name with which the field began: others may rename the deck while it is open. */
  const [begun, setBegun] = useState(name);
  const isWriting = written !== null;
  const button = useRef<HTMLButtonElement>(null);
  const begin = useCallback(() => {
    setBegun(name);
    setWritten(name);
  }, [name]);
  // Runs again whenever the name changes, since begin is then a new function; a stale one would
  // open the field with the former name.
  useEffect(() => {
    if (canEdit) fields.set(deck, begin);
    return () => void fields.delete(deck);
  }, [deck, canEdit, begin]);

  const commit = () => {
    // Enter commits and takes the field away, so a blur that still arrives afterwards finds
    // nothing to do.
    if (!isWriting) return;
    // A field left blank, or with spaces only, gives the deck the name for untitled ones.
    const next = written.trim() || t("untitled", "未命名演示文稿");
    setWritten(null);
    // An untouched field writes nothing, so a rename by somebody else meanwhile isn't undone by
    // merely leaving it. The second test spares a change without effect: "Harbour talk" with a
    // space added is trimmed to the stored name.
    if (written !== begun && next !== stored) deck.store.getState().updatePresentationMeta({ name: next });
  };
  const readKey = (event: KeyboardEvent) => {
    const key = typedKey(event);
    if (key !== "Enter" && key !== "Escape") return;
    // Stops what the browser itself would do with these two keys; the others pass through.
    event.preventDefault();
    if (key === "Enter") commit();
    else setWritten(null);
    // the field goes away under the keyboard's hands, which may be elsewhere by then
    requestAnimationFrame(() => isFocusLost() && button.current?.focus());
  };

  if (isWriting)
    return (
      <input
        ref={focusAll}
        value={written}
        maxLength={MAX_LENGTH}
        aria-label={t("name.label", "演示文稿名称")}
        className="h-7 w-64 min-w-0 rounded-control border border-line-strong bg-control px-1.5 font-semibold"
        onChange={(event) => setWritten(event.target.value)}
        onBlur={commit}
        onKeyDown={readKey}
      />
    );
  return (
    <>
      {canEdit ? (
        <Tooltip content={t("name.editHint", "单击或双击编辑名称")}>
          <button
            ref={button}
            type="button"
            disabled={stored === undefined}
            className="h-7 min-w-0 truncate rounded-control px-2 font-semibold hover:bg-hover"
            onClick={begin}
          >
            {name}
          </button>
        </Tooltip>
      ) : (
        <span className="truncate px-2 font-semibold">{name}</span>
      )}
      <SaveStatus />
    </>
  );
}

/**
 * Stands outside the component so that React sees the same ref at each render and calls it only
 * when the field comes and, with null, when it goes.
 */
function focusAll(field: HTMLInputElement | null): void {
  const focus = () => {
    // If the first try has held, the second must not select again, or the next key would replace
    // what was typed meanwhile.
    if (!field || document.activeElement === field) return;
    field.focus();
    field.select();
  };
  // The first call works when the field was opened by a press; the timer takes the focus back if
  // something else claimed it right after.
  focus();
  // a menu that led here still gives the focus back
  setTimeout(focus);
}

/**
 * Says nothing while idle and shows the reason of a failure in a tooltip. A status that is neither
 * idle, error, saving nor saved reads as being edited. In a narrow bar the words are left to
 * screen readers and only the icon shows.
 */
function SaveStatus() {
  const { t } = useTranslation("kivslide");
  const status = useSlideEditorStore((deck) => deck.saveStatus);
  const error = useSlideEditorStore((deck) => deck.saveError);
  if (status === "idle") return null;
  if (status === "error")
    return (
      <Tooltip content={error}>
        <span role="status" className={`${STATUS} text-danger`}>
          <CircleAlert size={14} />
          {t("message.saveError", "保存失败")}
        </span>
      </Tooltip>
    );
  return (
    // said at every pause, it would talk into what somebody writes
    <span role="status" aria-live="off" className={`${STATUS} text-faint`}>
      {status === "saving" && <Spinner size={12} />}
      {status === "saved" && <Check size={14} />}
      <span className="@max-[26rem]/bar:sr-only">
        {status === "saving"
          ? t("message.saving", "正在保存...")
          : status === "saved"
            ? t("message.saved", "已保存")
            : t("message.editing", "编辑中")}
      </span>
    </span>
  );
}

const STATUS = "flex shrink-0 items-center gap-1 whitespace-nowrap";
