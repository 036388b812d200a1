/*
 * Renders a comment's body as one paragraph, cut into pieces by bodyParts: a piece with a person
 * becomes a button, one with an address a link, and the rest stays plain text. Presses leave
 * through onShowUser, which gets the pressed button as its anchor, or through the function taken
 * from LinkContext.
 */
import { use } from "react";
import { useTranslation } from "react-i18next";
import { LinkContext } from "#src/ui/linkContext.ts";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { bodyParts } from "./bodyParts.ts";
import type { ShowUser } from "./userCard.tsx";

export interface CommentMessageBodyProps {
  body: string;
  mentionedIds: readonly string[];
  people: readonly MentionCandidate[];
  onShowUser: ShowUser;
}

export function CommentMessageBody({ body, mentionedIds, people, onShowUser }: CommentMessageBodyProps) {
  const { t } = useTranslation("record");
  const openLink = use(LinkContext);
  return (
    <p className="[overflow-wrap:anywhere] whitespace-pre-wrap [unicode-bidi:plaintext]">
      {bodyParts(body, people, mentionedIds).map(({ text, address, candidate }, place) => {
        // The person is tested before the address, so a piece that carried both would be a
        // mention. Pieces have no id and their text may repeat, hence the place as key.
        if (candidate)
          return (
            <button
              key={place}
              type="button"
              data-mention-user-id={candidate.userId}
              aria-label={t("comments.showUser", "查看 {{name}} 的用户信息", { name: candidate.displayName })}
              onClick={({ currentTarget }) => onShowUser(candidate, currentTarget)}
              className="rounded-[4px] bg-hover px-0.5 hover:bg-selected"
            >
              {text}
            </button>
          );
        if (address)
          return (
            <a
              key={place}
              href={address}
              target="_blank"
              rel="noopener noreferrer"
              onClick={(event) => {
                // Keeps the browser from following the href itself, which leaves the opening to
                // openLink; its second argument is true while Ctrl or Command is held.
                event.preventDefault();
                openLink(address, event.ctrlKey || event.metaKey);
              }}
              className="underline decoration-mark underline-offset-2 hover:decoration-2"
            >
              {text}
            </a>
          );
        return text;
      })}
    </p>
  );
}
