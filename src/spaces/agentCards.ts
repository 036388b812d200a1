import type { Preloadable } from "#src/ui/preloadable.tsx";
import type { Agent } from "./useAgentStore.ts";

export interface AgentCardProps {
  agent: Agent;
  /**
   * Whether this person may change what holds for everybody who works with the agent: its maker, admins and owners do.
   */
  mayChange: boolean;
}

/** What a room shows of an agent on its page. */
export interface AgentCard {
  id: string;
  /** "main" for what people read and write there, "side" for what is switched on and off. */
  column: "main" | "side";
  /**
   * The lowest stands first; the page's own cards have 10 (rules), and at the side 30 (what it may do) and 40 (latest
   * work).
   */
  order: number;
  /** A `TitledCard` or `ListCard`. */
  Card: Preloadable<AgentCardProps>;
}

const cards: AgentCard[] = [];

/** Called in the room's `start.ts`. */
export function registerAgentCard(card: AgentCard): void {
  cards.push(card);
  cards.sort((one, other) => one.order - other.order);
}

export const agentCards = (column: AgentCard["column"]): readonly AgentCard[] =>
  cards.filter((card) => card.column === column);
