import type { ReactNode } from "react";
import { MessageList } from "./list/messageList.tsx";

export interface MessageViewProps {
  sessionId: string;
  /** The conversation's tab scope: where links and files in it open. */
  tabScopeKey?: string | null;
  /** Asked when the person comes near the beginning of what is loaded, and there is more. */
  onLoadMore?: () => void;
  /** Stands in the list's place while the conversation has no message. */
  empty?: ReactNode;
  className?: string;
}

/**
 * A conversation to read: what the person asked, what the agent did and said. It follows the newest words until
 * somebody scrolls up, and again from the next message on.
 */
export function MessageView({ tabScopeKey = null, ...rest }: MessageViewProps) {
  return <MessageList key={rest.sessionId} tabScopeKey={tabScopeKey} {...rest} />;
}
