import {
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";
import { type Mention, mentionAt } from "#src/ui/mention.ts";
import { Suggestions } from "#src/ui/suggestions.tsx";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { caretIn, insertNodes, insertText, selectBeforeCaret, selectElementBeforeCaret } from "./editing.ts";
import {
  candidateOf,
  type CommentSegment,
  elementOf,
  MENTION,
  readSegments,
  textBetweenMentions,
  textOf,
} from "./segments.ts";
import type { ShowUser } from "./userCard.tsx";

export interface MentionFieldProps {
  ref: RefObject<HTMLDivElement | null>;
  value: readonly CommentSegment[];
  onChange: (value: CommentSegment[]) => void;
  /** Whoever can be mentioned; with `onMentionQuery` those who fit its words. */
  candidates: readonly MentionCandidate[];
  onMentionQuery?: ((query: string) => void) | undefined;
  placeholder: string;
  /** What stands in it is on its way, and stays as it is. */
  isBusy: boolean;
  /** Enter; with Shift it begins a new line. */
  onEnter: () => void;
  onShowUser: ShowUser;
  /** Pasted or dropped ones; left out where comments take none. */
  onFiles?: ((files: readonly File[]) => void) | undefined;
  /** As low as other fields, as long as there is one line. */
  isLow?: boolean;
}

/**
 * A text in which people are mentioned as one piece each. What stands in it belongs to the browser, whose undo serves
 * it; only what comes from elsewhere is written into it.
 */
export function MentionField(props: MentionFieldProps) {
  const { ref, value, onChange, candidates, placeholder, isBusy, onEnter, onShowUser } = props;
  const { onFiles, isLow = false } = props;
  const { t } = useTranslation("record");
  const mentions = useMentions(props);
  const labelOf = (name: string) => t("comments.showUser", "查看 {{name}} 的用户信息", { name });

  const shown = useRef<readonly CommentSegment[]>(undefined);
  const write = useEffectEvent(() =>
    ref.current!.replaceChildren(...value.map((segment) => elementOf(segment, labelOf))),
  );
  useLayoutEffect(() => {
    if (shown.current !== value) write();
    shown.current = value;
  }, [value]);
  const read = (field: HTMLElement) => {
    const segments = readSegments(field);
    shown.current = segments;
    onChange(segments);
    mentions.typed(field);
  };

  const refuse = useEffectEvent((event: InputEvent) => {
    if (isBusy || event.inputType.startsWith("format")) event.preventDefault();
  });
  useEffect(() => {
    const field = ref.current!;
    const listen = (event: InputEvent) => refuse(event);
    field.addEventListener("beforeinput", listen);
    return () => field.removeEventListener("beforeinput", listen);
  }, [ref]);

  const takeFiles = ({ files }: DataTransfer) => {
    if (!onFiles || files.length === 0) return false;
    onFiles([...files]);
    return true;
  };
  const pick = (userId: string) => {
    const candidate = candidates.find((one) => one.userId === userId);
    if (!candidate || mentions.query === null) return;
    selectBeforeCaret(`@${mentions.query}`);
    insertNodes(elementOf({ candidate }, labelOf), document.createTextNode(" "));
  };
  const showPressed = (target: EventTarget) => {
    const user = target instanceof HTMLElement && candidateOf(target);
    if (user) onShowUser(user, target);
    return Boolean(user);
  };
  const readKeys = (event: KeyboardEvent<HTMLElement>) => {
    const key = typedKey(event);
    if ((key === "Enter" || key === " ") && showPressed(event.target)) event.preventDefault();
    else if (key === "Enter" && !event.shiftKey) {
      event.preventDefault();
      if (!event.repeat) onEnter();
    } else if (key === "Backspace" && !isBusy && selectElementBeforeCaret(event.currentTarget, MENTION)) {
      event.preventDefault();
      document.execCommand("delete");
    }
  };

  return (
    <Suggestions
      entries={mentions.entries.map(({ userId, displayName, avatar, isOutside }) => ({
        id: userId,
        label: displayName,
        aside: isOutside && t("comments.noAccess", "无访问权限"),
        icon: <UserAvatar name={displayName} seed={userId} avatarUrl={avatar ?? null} size={20} decorative />,
      }))}
      {...(mentions.query !== null && { emptyText: t("comments.noMentionResults", "没有匹配的成员") })}
      label={t("comments.mention", "提及成员")}
      onPick={pick}
      onDismiss={mentions.dismiss}
    >
      {({ wiring, readKey }) => (
        <div className="relative">
          {textOf(value) === "" && (
            <span
              aria-hidden
              className={cx(
                "pointer-events-none absolute inset-x-3 truncate text-faint",
                isLow ? "top-1" : "top-2.5",
              )}
            >
              {placeholder}
            </span>
          )}
          <div
            ref={ref}
            {...wiring}
            contentEditable
            suppressContentEditableWarning
            role="textbox"
            tabIndex={0}
            aria-multiline
            aria-label={placeholder}
            aria-busy={isBusy}
            onInput={({ currentTarget, nativeEvent }) => {
              // what a key has replaced comes back selected, and the next letter would replace it again
              if ((nativeEvent as InputEvent).inputType === "historyUndo") getSelection()?.collapseToEnd();
              read(currentTarget);
            }}
            onSelect={({ currentTarget }) => mentions.moved(currentTarget)}
            onBlur={mentions.left}
            onClick={({ target }) => showPressed(target)}
            onKeyDown={(event) => readKey(event) || readKeys(event)}
            onPaste={(event) => {
              event.preventDefault();
              if (isBusy || takeFiles(event.clipboardData)) return;
              insertText(event.clipboardData.getData("text/plain"));
            }}
            onDrop={(event) => {
              if (isBusy) return;
              if (takeFiles(event.dataTransfer)) event.preventDefault();
              else dropText(event);
            }}
            // moved within the field, words would be there twice
            onDragStart={(event) => event.preventDefault()}
            className={cx(
              "max-h-60 overflow-y-auto px-3 [overflow-wrap:anywhere] whitespace-pre-wrap outline-none [unicode-bidi:plaintext]",
              isLow ? "py-1" : "min-h-10 py-2.5",
            )}
          />
        </div>
      )}
    </Suggestions>
  );
}

const MAX_SUGGESTIONS = 50;

function useMentions({ candidates, onMentionQuery }: MentionFieldProps) {
  /** Known as long as somebody types: a draft that ends with an "@" opens no list. */
  const [found, setFound] = useState<Mention | null>(null);
  const [dismissedAt, setDismissedAt] = useState<number | null>(null);
  const query = found && found.at !== dismissedAt ? found.query : null;
  const words = query?.toLocaleLowerCase() ?? "";
  const fits = ({ displayName, accountName = "" }: MentionCandidate) =>
    displayName.toLocaleLowerCase().includes(words) || accountName.toLocaleLowerCase().includes(words);
  const entries = onMentionQuery ? candidates : candidates.filter(fits);
  return {
    query,
    entries: query === null ? [] : entries.slice(0, MAX_SUGGESTIONS),
    dismiss: () => setDismissedAt(found?.at ?? null),
    typed(field: HTMLElement) {
      const next = mentionBeforeCaret(field);
      setFound(next);
      if (!next) setDismissedAt(null);
      else if (next.query !== found?.query) onMentionQuery?.(next.query);
    },
    moved: (field: HTMLElement) => setFound((known) => known && mentionBeforeCaret(field)),
    left: () => setFound(null),
  };
}

function mentionBeforeCaret(field: HTMLElement): Mention | null {
  const caret = caretIn(field);
  const text = caret ? textBetweenMentions(readSegments(caret.cloneContents())) : "";
  return mentionAt(text, text.length);
}

function dropText(event: DragEvent): void {
  const text = event.dataTransfer.getData("text/plain");
  if (!text) return;
  event.preventDefault();
  const place = document.caretPositionFromPoint(event.clientX, event.clientY);
  if (place) getSelection()?.collapse(place.offsetNode, place.offset);
  insertText(text);
}
