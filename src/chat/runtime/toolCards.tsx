import { type LucideIcon, type LucideProps, Plug, Wrench } from "lucide-react";
import { type ComponentType, createElement } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";

/** How a tool shows itself to people. */
export interface ToolCardDefinition {
  icon: LucideIcon;
  /** What the tool does, as on a button: “Edit file”. */
  labelKey: TextKey;
  /**
   * What the tool has done, once it has worked, with `{{subject}}`: “Edited {{subject}}”. Else its name and subject.
   */
  done?: TextKey;
  /** What the tool is about to do, likewise: “Edit {{subject}}”. Else its name and subject. */
  doing?: TextKey;
  /** What a call is about, from arguments that may still be coming in, or from its answer. */
  compactSummary?: (
    input: Readonly<Record<string, unknown>>,
    data: Readonly<Record<string, unknown>>,
  ) => string | undefined;
  /** What the call does exactly, where its subject is the agent's own words for it. */
  exactly?: (
    input: Readonly<Record<string, unknown>>,
    data: Readonly<Record<string, unknown>>,
  ) => string | undefined;
  /** The arguments as people read them before they allow the call: what each is, and what it says. */
  inWords?: (input: Readonly<Record<string, unknown>>) => Readonly<Record<string, unknown>>;
  /** Whether the subject is a command or a sentence, which needs no name before it. */
  speaksForItself?: boolean;
  /** What a press on the step opens, which may load late. Without one: arguments and result as they are. */
  View?: ComponentType<ToolCardProps>;
  /** Whether the call's line says all there is to say, unless the call has failed. */
  isWholeInLine?: boolean;
  /** Whether the tool writes into documents, tables or decks; below the turn it is offered to take that back. */
  changesRecords?: boolean;
  /** Whether what the tool makes works on by itself, also once the conversation has gone back to before it. */
  outlastsRewind?: boolean;
  /** Whether the step opens by itself while the person follows it. */
  isOpenFirst?: boolean;
  /** Whether the tool's View shows by itself, without the step's line, unless the call has failed. */
  standsAlone?: boolean;
  /** Whether the step is open until somebody closes it. */
  staysOpen?: boolean;
}

export interface ToolCardProps {
  call: ToolCall;
  sessionId: string;
  /** Where files open. */
  tabScopeKey: string | null;
}

/** One call of a tool, with all that is known of it now. */
export interface ToolCall {
  id: string;
  name: string;
  phase: ToolPhase;
  /** The call's arguments as far as they have come. */
  input: Readonly<Record<string, unknown>>;
  /** What the tool answered; empty before that. */
  data: Readonly<Record<string, unknown>>;
  /** What a running command has printed so far. */
  printed?: string;
  /** Whether the call waits until the files are kept that it may change. */
  keepsFiles?: boolean | undefined;
  error?: { message: string; kind?: string };
  durationMs?: number;
}

export type ToolPhase =
  /** The agent still writes the call's arguments. */
  | "calling"
  /** The call's turn comes when another one has ended, or the person has decided on it. */
  | "queued"
  /** The call waits until the person has allowed it. */
  | "waiting"
  | "running"
  | "done"
  | "failed"
  /** The person stopped the call, or its run ended before it did. */
  | "dropped";

const cards = new Map<string, ToolCardDefinition>();

/** A later registration takes the place of an earlier one. */
export function registerToolCards(added: Record<string, ToolCardDefinition>): void {
  for (const [toolName, card] of Object.entries(added)) cards.set(toolName, card);
}

export const getToolCardDefinition = (toolName: string): ToolCardDefinition | undefined =>
  cards.get(toolName);

export const ToolIcon = ({ toolName, ...rest }: LucideProps & { toolName: string }) =>
  createElement(cards.get(toolName)?.icon ?? (ofConnector(toolName) ? Plug : Wrench), {
    size: 16,
    "aria-hidden": true,
    ...rest,
  });

/** A tool's name for people. One that nobody has named goes by its own. */
export function getToolDisplayName(toolName: string): string {
  const card = cards.get(toolName);
  return card ? i18n.t(card.labelKey) : (ofConnector(toolName) ?? toolName);
}

/** Agents call a connector's tools by both names: "my_shop__list_orders". */
function ofConnector(toolName: string): string | undefined {
  const [connector, ...tool] = toolName.split("__");
  const words = (name = "") => name.replaceAll("_", " ");
  return tool.length > 0 ? `${words(connector)} · ${words(tool.join("__"))}` : undefined;
}
