/*
 * Makes a general chip field into the field for a message. The value is Markdown; nodesOf turns it
 * into text and mention chips for the field, and contentOf reads it back after each change. Typing
 * after an "@" gives a query that filters the people for the suggestions, and a pick replaces the
 * typed query with a chip. Leaving the field stores the caret, so that buttons outside can insert
 * where somebody last wrote.
 */
import { type ClipboardEvent, type KeyboardEvent, type Ref, useImperativeHandle, useRef } from "react";
import { useTranslation } from "react-i18next";
import { CONTEXT_DRAG_TYPE } from "#src/chat/runtime/constants.ts";
import { pastedFiles } from "#src/services/pastedFiles.ts";
import { ChipField, useMentionQuery } from "#src/ui/chipField.tsx";
import { caretToEnd, insertNodes, insertText, selectBeforeCaret } from "#src/ui/editing.ts";
import { typedKey } from "#src/ui/ime.ts";
import { Suggestions } from "#src/ui/suggestions.tsx";
import { plainContent } from "../model/messages.ts";
import { contentOf, MENTION_CHIP, nodesOf } from "./markup.ts";
import type { MentionEntry } from "./useMentionEntries.tsx";

export interface IMRichInputProps {
  ref: Ref<IMRichInputHandle>;
  /** The text as Markdown, with mentions as links. */
  value: string;
  onChange: (value: string) => void;
  /** Who can be mentioned. */
  people: readonly MentionEntry[];
  placeholder: string;
  isBusy: boolean;
  /** Called for Enter; with Shift it begins a new line. */
  onEnter: () => void;
  onEscape: () => void;
  onFiles: (files: readonly File[]) => void;
  /** Called for a text that is too long to be put there at all. */
  onTooLong: () => void;
}

export interface IMRichInputHandle {
  focus(): void;
  /** Where somebody wrote last. */
  insert(text: string): void;
}

/** Words with their mentions, as somebody has copied them in another field like this. */
const OWN_TYPE = "application/x-norvane-message";
/** Millions of letters would hold up the window with each further one. */
const MOST_PASTED = 100_000;
/**
 * Limits only how many are drawn; the filter goes through everybody, so further letters bring the
 * others up.
 */
const MOST_SUGGESTIONS = 50;

/** The text of a message. An "@" offers whoever is in the conversation. */
export function IMRichInput(props: IMRichInputProps) {
  const { ref, value, onChange, people, placeholder, isBusy, onEnter, onEscape, onFiles, onTooLong } = props;
  const { t } = useTranslation("kivchat");
  const field = useRef<HTMLDivElement>(null);
  // Where the caret was when the field lost the keyboard, or null if there is no such place.
  const caret = useRef<Range>(null);
  const mentions = useMentionQuery(MENTION_CHIP);

  const focus = () => {
    const last = caret.current;
    // A field that has the keyboard already keeps its present caret, which is newer than the
    // stored one.
    if (document.activeElement === field.current) return;
    // The stored place may lie in nodes that are no longer in the field; then the caret goes to
    // the end.
    if (!last || !field.current!.contains(last.startContainer)) return caretToEnd(field.current!);
    field.current!.focus();
    // Focusing lets the browser set a caret of its own, so the stored one is put back after it.
    getSelection()?.removeAllRanges();
    getSelection()?.addRange(last);
  };
  useImperativeHandle(ref, () => ({
    focus,
    insert(text) {
      // Buttons take the keyboard away, so the caret has to be back in the field before the text
      // goes in.
      focus();
      insertText(text);
    },
  }));

  // No query gives undefined and thus no suggestions, while a lone "@" gives "", which every
  // keyword contains, so all people fit.
  const words = mentions.query?.toLocaleLowerCase();
  const fitting =
    words === undefined ? [] : people.filter(({ keywords }) => keywords.toLocaleLowerCase().includes(words));
  const pick = (id: string) => {
    const picked = people.find((one) => one.id === id);
    if (!picked || mentions.query === null) return;
    selectBeforeCaret(`@${mentions.query}`);
    insertNodes(...nodesOf(picked.markdown), document.createTextNode(" "));
  };

  const readKeys = (event: KeyboardEvent) => {
    const key = typedKey(event);
    if (key === "Escape") onEscape();
    if (key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    // A key that is held down still makes no new line, but sends only once.
    if (!event.repeat) onEnter();
  };
  // Text copied from a field like this comes first, so that its mentions stay chips; then files,
  // then the length of plain text.
  const paste = ({ clipboardData }: ClipboardEvent) => {
    const files = pastedFiles(clipboardData);
    const own = clipboardData.getData(OWN_TYPE);
    const isTooLong = clipboardData.getData("text/plain").length > MOST_PASTED;
    if (own) insertNodes(...nodesOf(own));
    else if (files.length > 0) onFiles(files);
    else if (isTooLong) onTooLong();
    // True means that the paste is dealt with. That includes a text that is too long, of which
    // nothing is inserted; false leaves the paste to the field.
    return Boolean(own) || files.length > 0 || isTooLong;
  };

  return (
    <Suggestions
      entries={fitting.slice(0, MOST_SUGGESTIONS)}
      {...(words !== undefined &&
        people.length > 0 && { emptyText: t("noMentionResults", "没有匹配的成员") })}
      label={t("mentionMembersSection", "成员")}
      onPick={pick}
      onDismiss={mentions.dismiss}
    >
      {({ wiring, readKey }) => (
        <ChipField
          ref={field}
          {...wiring}
          value={value}
          write={(content) => {
            // The nodes are about to be replaced, so a caret that points into them is worth
            // nothing.
            caret.current = null;
            return nodesOf(content);
          }}
          read={contentOf}
          onChange={(next, element) => {
            onChange(next);
            mentions.typed(element);
          }}
          chips={MENTION_CHIP}
          isEmpty={value === ""}
          placeholder={placeholder}
          isBusy={isBusy}
          onSelect={({ currentTarget }) => mentions.moved(currentTarget)}
          onBlur={() => {
            const selection = getSelection();
            // A clone, because the selection's own range may be changed when the selection moves
            // elsewhere.
            caret.current = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
            mentions.left();
          }}
          onKeyDown={(event) => readKey(event) || readKeys(event)}
          onCopy={copy}
          onCut={(event) => {
            // Nothing is deleted unless it was copied first, and a busy field only copies.
            if (copy(event) && !isBusy) document.execCommand("delete");
          }}
          onPaste={paste}
          // the conversation around it takes these
          onDropped={({ types }) => types.includes("Files") || types.includes(CONTEXT_DRAG_TYPE)}
          className="px-3 pt-2.5 pb-1.5"
        />
      )}
    </Suggestions>
  );
}

/** Copies the marked text, in which a mention is pasted as its name elsewhere. */
function copy(event: ClipboardEvent): boolean {
  const selection = getSelection();
  // With nothing marked the browser's own handling goes on, and a cut deletes nothing.
  if (!selection || selection.isCollapsed) return false;
  const content = contentOf(selection.getRangeAt(0).cloneContents());
  event.clipboardData.setData(OWN_TYPE, content);
  event.clipboardData.setData("text/plain", plainContent(content));
  // Without this the browser would put its own copy on the clipboard in place of both texts.
  event.preventDefault();
  return true;
}
