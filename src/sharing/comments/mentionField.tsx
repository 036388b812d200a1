import type { KeyboardEvent, RefObject } from "react";
import { useTranslation } from "react-i18next";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { ChipField, useMentionQuery } from "#src/ui/chipField.tsx";
import { cx } from "#src/ui/className.ts";
import { insertNodes, selectBeforeCaret } from "#src/ui/editing.ts";
import { typedKey } from "#src/ui/ime.ts";
import { Suggestions } from "#src/ui/suggestions.tsx";
import { isNamedBy, type MentionCandidate } from "../mentionCandidate.ts";
import { candidateOf, type CommentSegment, elementOf, MENTION, readSegments, textOf } from "./segments.ts";
import type { ShowUser } from "./userCard.tsx";

export interface MentionFieldProps {
  ref: RefObject<HTMLDivElement | null>;
  value: readonly CommentSegment[];
  onChange: (value: readonly CommentSegment[]) => void;
  /** Whoever can be mentioned; with `onMentionQuery` those who fit its words. */
  candidates: readonly MentionCandidate[];
  onMentionQuery?: ((query: string) => void) | undefined;
  placeholder: string;
  /** Whether what stands in the field is on its way, and stays as it is. */
  isBusy: boolean;
  /** Called for Enter; with Shift it begins a new line. */
  onEnter: () => void;
  onShowUser: ShowUser;
  /** Takes files that are pasted or dropped; left out where comments take none. */
  onFiles?: ((files: readonly File[]) => void) | undefined;
  /** Whether the field is as low as others, as long as there is one line. */
  isLow?: boolean;
}

/** A text in which people are mentioned as one piece each. */
export function MentionField(props: MentionFieldProps) {
  const { ref, value, onChange, candidates, onMentionQuery, placeholder, isBusy, onEnter, onShowUser } =
    props;
  const { onFiles, isLow = false } = props;
  const { t } = useTranslation("record");
  const mentions = useMentionQuery(MENTION);
  const labelOf = (name: string) => t("comments.showUser", "查看 {{name}} 的用户信息", { name });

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
    }
  };

  return (
    <Suggestions
      entries={filterComposerMentionCandidates(candidates, mentions.query).map(
        ({ userId, displayName, avatar, isOutside }) => ({
          id: userId,
          label: displayName,
          aside: isOutside && t("comments.noAccess", "无访问权限"),
          icon: (
            <UserAvatar name={displayName} seed={userId} avatarUrl={avatar ?? null} size={20} decorative />
          ),
        }),
      )}
      {...(mentions.query !== null && { emptyText: t("comments.noMentionResults", "没有匹配的成员") })}
      label={t("comments.mention", "提及成员")}
      onPick={pick}
      onDismiss={mentions.dismiss}
    >
      {({ wiring, readKey }) => (
        <ChipField
          ref={ref}
          {...wiring}
          value={value}
          write={(segments) => segments.map((segment) => elementOf(segment, labelOf))}
          read={readSegments}
          onChange={(segments, field) => {
            onChange(segments);
            const query = mentions.typed(field);
            if (query !== undefined) onMentionQuery?.(query);
          }}
          chips={MENTION}
          isEmpty={textOf(value) === ""}
          placeholder={placeholder}
          isBusy={isBusy}
          onSelect={({ currentTarget }) => mentions.moved(currentTarget)}
          onBlur={mentions.left}
          onClick={({ target }) => showPressed(target)}
          onKeyDown={(event) => readKey(event) || readKeys(event)}
          onPaste={({ clipboardData }) => takeFiles(clipboardData)}
          onDropped={takeFiles}
          className={cx("px-3", isLow ? "py-1" : "py-2.5")}
        />
      )}
    </Suggestions>
  );
}

const MAX_SUGGESTIONS = 50;

/** Enter takes the first one, and what the server has found may still answer earlier words. */
function filterComposerMentionCandidates(candidates: readonly MentionCandidate[], query: string | null) {
  if (query === null) return [];
  return candidates.filter((candidate) => isNamedBy(candidate, query)).slice(0, MAX_SUGGESTIONS);
}
