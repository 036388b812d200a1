/*
 * Maps a card's type string to the component that draws it, and fixes the props that these
 * components take. IMMessageCard looks up card.type here, so several types can share one view:
 * table and document both lead to ResourceCard. A lookup may give undefined, which the caller has
 * to handle.
 */
import type { ComponentType } from "react";
import type { MessageCard } from "#protocol/api/im.ts";
import type { IMMessage } from "../../model/messages.ts";
import { CollaborationCardView } from "../../shares/collaborationCard.tsx";
import { ContinuationCardView } from "../../shares/handoffCard.tsx";
import { PromptCard } from "../../shares/promptCard.tsx";
import { SpaceCard } from "../../shares/spaceCard.tsx";
import { CodexSessionCard } from "./codexSessionCard.tsx";
import { IMContactCard } from "./contactCard.tsx";
import { ResourceCard } from "./resourceCard.tsx";

export interface CardViewProps {
  /**
   * The card as parseIMCard returned it, which IMMessageCard passes on in place of the one it was
   * given.
   */
  card: MessageCard;
  message: IMMessage;
  isMine: boolean;
}

/** How each kind of card shows. One that lacks here shows its name alone. */
export const CARD_VIEWS: Partial<Record<string, ComponentType<CardViewProps>>> = {
  table: ResourceCard,
  document: ResourceCard,
  contact: IMContactCard,
  prompt: PromptCard,
  codex_session: CodexSessionCard,
  space: SpaceCard,
  agent_space: SpaceCard,
  session_share: CollaborationCardView,
  session_share_v2: CollaborationCardView,
  session_continuation: ContinuationCardView,
  handoff: ContinuationCardView,
};
