import type { ComponentType } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import type { IMConversation } from "./conversations.ts";

export interface ContentTab {
  id: string;
  label: TextKey;
  /** Takes the place of the messages and of the field below them. */
  View: ComponentType<{ conversation: IMConversation }>;
}

/** What else a conversation holds, beside its messages: each has a tab in its head. */
export const CONTENT_TABS: readonly ContentTab[] = [];
