/*
 * Draws a collapsible card with a few messages around the one in question. Opening it starts a
 * load, which gets a token, asks for the segment and puts the answer into state; closing it
 * abandons a load still under way. A counter tells the newest load from abandoned ones, and every
 * change after an await is checked against it. The button below the messages hands the card's own
 * ids to `onNavigateToChat`.
 */
import { ArrowRight, ChevronDown, ChevronUp } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import type { ConversationSegment } from "#protocol/api/chat.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { formatTime } from "#src/ui/times.ts";
import type { VersionPanelLabels } from "../versionLabels.ts";
import { fetchConversationSegment } from "../versionRequests.ts";

export interface ConversationCardProps {
  icon: ReactNode;
  title: string;
  /** The label of the button that opens and closes the conversation. */
  toggleLabel: (isExpanded: boolean) => string;
  loadingLabel: string;
  emptyLabel: string;
  /** The message in question, and how many around it are read. */
  sessionId: string;
  messageId: string;
  around?: { before: number; after: number };
  chatApiBase: string;
  /** The token to read with; by default that of whoever is signed in. */
  token?: string;
  labels: VersionPanelLabels;
  onNavigateToChat: (sessionId: string, messageId: string) => void;
}

/** A piece of the conversation behind a version, read when somebody opens it. */
export function ConversationCard({
  icon,
  title,
  toggleLabel,
  loadingLabel,
  emptyLabel,
  sessionId,
  messageId,
  around,
  chatApiBase,
  token,
  labels,
  onNavigateToChat,
}: ConversationCardProps) {
  // The state belongs to one session and message: other ids in the props start no new load.
  // Whoever shows another conversation in the same place has to give the card another key.
  const [isExpanded, setExpanded] = useState(false);
  const [isLoading, setLoading] = useState(false);
  /** What came; null where nothing could be had. Both are final, a failure before an answer isn't. */
  const [segment, setSegment] = useState<ConversationSegment | null>();
  // Kept apart from `segment`, which stays undefined after a failure, so that closing and opening
  // asks again.
  const [hasFailed, setFailed] = useState(false);
  // The number of the newest load. The first takes 1; closing the card makes it 2, so the answer
  // to load 1 finds that 1 isn't 2 and is dropped.
  const latest = useRef(0);
  // Leaving the page counts as abandoning, too: an answer that comes after unmounting sets no
  // state.
  useEffect(() => () => void latest.current++, []);

  const load = async () => {
    const own = ++latest.current;
    setLoading(true);
    setFailed(false);
    try {
      // Inside the `try`, so that a token that can't be had shows as a failure like a failed
      // request. A given token skips the lookup altogether.
      const valid = token ?? (await getApiAccessToken()) ?? "";
      const answer = await fetchConversationSegment(chatApiBase, sessionId, messageId, valid, around);
      if (own === latest.current) setSegment(answer);
    } catch {
      if (own === latest.current) setFailed(true);
    }
    // An abandoned load must not do this: closed and quickly opened again, the card has a second
    // load running, whose spinner the first one would take away.
    if (own === latest.current) setLoading(false);
  };
  const toggle = () => {
    // `isExpanded` is still the value from before the click here, so the branch below that tests
    // it is the one for closing.
    setExpanded(!isExpanded);
    if (isExpanded) {
      // The load isn't cancelled, its answer just no longer counts. As it won't clear `isLoading`
      // any more either, that has to happen here.
      latest.current++;
      setLoading(false);
    } else if (segment === undefined) void load();
  };

  return (
    <section className="rounded-card border border-line">
      <header className="flex min-h-10 flex-wrap items-center gap-x-2 py-1 pr-1 pl-3">
        <span className="flex shrink-0 text-muted">{icon}</span>
        <h4 className="min-w-0 truncate font-semibold" title={title}>
          {title}
        </h4>
        <Button variant="quiet" size="small" className="ml-auto" aria-expanded={isExpanded} onClick={toggle}>
          {withoutArrow(toggleLabel(isExpanded))}
          {isExpanded ? <ChevronUp size={14} aria-hidden /> : <ChevronDown size={14} aria-hidden />}
        </Button>
      </header>
      {isExpanded && (
        <div className="pb-2">
          {isLoading ? (
            <p className="flex items-center gap-2 py-1 pr-3 pl-9 text-muted">
              <Spinner size={14} />
              {loadingLabel}
            </p>
          ) : hasFailed || segment === null ? (
            <p className="py-1 pr-3 pl-9 text-danger">{labels.conversationSegmentError}</p>
          ) : (
            segment && (
              <>
                {segment.session_archived && (
                  <p className="py-1 pr-3 pl-9 text-muted">{labels.conversationSessionArchived}</p>
                )}
                {segment.messages.length === 0 && !segment.session_archived && (
                  <p className="py-1 pr-3 pl-9 text-muted">{emptyLabel}</p>
                )}
                <Messages messages={segment.messages} labels={labels} />
                {segment.messages.length > 0 && (
                  <Button
                    variant="quiet"
                    size="small"
                    className="ml-7"
                    onClick={() => onNavigateToChat(sessionId, messageId)}
                  >
                    {withoutArrow(labels.openFullConversation)}
                    <ArrowRight size={14} aria-hidden />
                  </Button>
                )}
              </>
            )
          )}
        </div>
      )}
    </section>
  );
}

/** The texts bring arrows of their own, which the kit's signs stand for. */
const withoutArrow = (label: string) => label.replace(/\s*[↓↑→]$/, "");

/**
 * Draws the messages in the order in which they came, with the one in question highlighted. A
 * message without a time shows none.
 */
function Messages({
  messages,
  labels,
}: Pick<ConversationSegment, "messages"> & { labels: VersionPanelLabels }) {
  // Roles other than these two are shown by their raw name.
  const roles: Record<string, string> = { user: labels.roleUser, assistant: labels.roleAssistant };
  return (
    <ul>
      {messages.map(
        ({ id, role, content, content_truncated: isCut, created_at: at, is_anchor: isAnchor }) => (
          <li key={id} className={cx("py-1.5 pr-3 pl-9", isAnchor && "bg-selected")}>
            <b className="font-semibold">{roles[role] ?? role}</b>
            {at && (
              <time dateTime={at} className="ml-1.5 text-xs text-faint tabular-nums">
                {formatTime(at, getCurrentLanguage())}
              </time>
            )}
            <p className="line-clamp-4 whitespace-pre-line [overflow-wrap:anywhere]">
              {content}
              {isCut && "…"}
            </p>
          </li>
        ),
      )}
    </ul>
  );
}
