/*
 * Chooses how a message's content is drawn. Body tries a task update first, then a card, then an
 * attachment, and is left with the words alone; words may also accompany a card or a file. Words
 * turns mentions into links, folds long texts and draws the rest plainly or as Markdown. An error
 * boundary around each message keeps a failure within it.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { useDisplayNames } from "#src/accounts/userProfileCache.ts";
import { MarkdownRenderer } from "#src/chat/view/markdownRenderer.tsx";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { tabScopeOf } from "../actions/openLink.ts";
import { IMAttachment } from "../files/attachment.tsx";
import { linkMentions, MENTION_ALL } from "../model/mentions.ts";
import { getIMMessageKey, type IMMessage, isUnderWay } from "../model/messages.ts";
import { IMMessageCard } from "./cards/messageCard.tsx";
import { IMCollapsibleContent, isLong } from "./collapsible.tsx";
import { asWritten, isPlain } from "./plain.ts";
import { isTaskUpdate, TaskUpdate } from "./taskUpdate.tsx";

/** The sheet on which one's own words stand. */
export const OWN_WORDS = "rounded-dialog rounded-tr-[4px] bg-hover px-3 py-2";

/** What a message says or brings. One that can't be drawn takes none of the others with it. */
export const IMMessageBody = (props: { message: IMMessage; isMine: boolean }) => (
  <ErrorBoundary resetKeys={[props.message]} fallback={<Failed />}>
    <Body {...props} />
  </ErrorBoundary>
);

function Failed() {
  const { t } = useTranslation("kivchat");
  return <p className="text-sm text-muted">{t("renderFailed", "[渲染失败]")}</p>;
}

function Body({ message, isMine }: { message: IMMessage; isMine: boolean }) {
  const { message_type: type, content, metadata } = message;
  if (isTaskUpdate(message)) return <TaskUpdate message={message} />;
  // Content of nothing but spaces gives an empty string, which is falsy, so no empty box is drawn
  // for it below.
  const words = content.trim() && <Words message={message} />;
  if (metadata.card?.type)
    return (
      <>
        <div className="mt-1">
          <IMMessageCard card={metadata.card} message={message} isMine={isMine} />
        </div>
        {words && <div className="mt-1">{words}</div>}
      </>
    );
  // Images and files count as soon as they have a file name, even before there is a file_id.
  const isFile =
    (type === MESSAGE_TYPE.IMAGE || type === MESSAGE_TYPE.FILE) && metadata.file_name !== undefined;
  // A file_id is enough by itself, whatever the message's type says.
  if (!isFile && !metadata.file_id) return words;
  return (
    <div className={cx("flex flex-col gap-1", isMine ? "items-end" : "items-start")}>
      {words && <div className={cx("max-w-full", isMine && OWN_WORDS)}>{words}</div>}
      <IMAttachment message={message} />
    </div>
  );
}

/**
 * One shared array: a literal [] as the default would be a new one at each drawing, and look like
 * a change to whatever compares it.
 */
const NOBODY: readonly string[] = [];

function Words({ message }: { message: IMMessage }) {
  const { content, conversation_id: conversationId, metadata, sender_type } = message;
  const { mentioned_user_ids: userIds = NOBODY, mention_all: mentionsAll } = metadata;
  const names = useDisplayNames(userIds);
  // Linking runs again only if the content, the names or the mention of all change, not whenever
  // the row is drawn.
  const text = useMemo(() => {
    const people = Object.entries(names).map(([id, name]) => ({
      name,
      target: { kind: "user", id } as const,
    }));
    // The words for everybody are linked only if the message really mentions all; typed without
    // that mark they stay plain text.
    return linkMentions(content, mentionsAll ? [...MENTION_ALL, ...people] : people);
  }, [content, names, mentionsAll]);
  // Length is measured on the content as sent, not on the text with its links, so long link
  // targets don't fold a short message.
  return (
    <IMCollapsibleContent
      messageKey={getIMMessageKey(message)}
      content={content}
      // whoever follows an answer wants to see its end
      shouldCollapse={!isUnderWay(message) && isLong(content)}
    >
      {() =>
        isPlain(text) ? (
          <p className="[overflow-wrap:anywhere] whitespace-pre-line [unicode-bidi:plaintext]">{text}</p>
        ) : (
          <MarkdownRenderer
            text={sender_type === "agent" ? text : asWritten(text)}
            tabScopeKey={tabScopeOf(conversationId)}
            isStreaming={isUnderWay(message)}
            // people break their lines where they want them
            className="[&_p]:whitespace-pre-line"
          />
        )
      }
    </IMCollapsibleContent>
  );
}
