import { createContext } from "react";
import type { IMMessage } from "../model/messages.ts";

/** What somebody does with a message in the field below the conversation. "rewrite": what it said before it was recalled. */
export interface ComposerTask {
  kind: "reply" | "edit" | "rewrite";
  message: IMMessage;
}

/** What is asked about a message before something happens with it. */
export interface MessageQuestion {
  kind: "forward" | "recall" | "askAgent";
  message: IMMessage;
}

/** What a message's row asks of the conversation around it. They stay the same for as long as that is open. */
export interface MessageHandlers {
  onReply(message: IMMessage): void;
  onEdit(message: IMMessage): void;
  onReEdit(message: IMMessage): void;
  onOpenReplyThread(message: IMMessage): void;
  onAsk(question: MessageQuestion): void;
}

const nothing = () => undefined;

export const MessageHandlersContext = createContext<MessageHandlers>({
  onReply: nothing,
  onEdit: nothing,
  onReEdit: nothing,
  onOpenReplyThread: nothing,
  onAsk: nothing,
});
