import type { ChannelKind, ChannelProblem } from "#protocol/api/channel.ts";

/** A chat platform that can be asked for news: none can deliver them to a backend that answers its own machine alone. */
export interface ChannelAdapter {
  kind: ChannelKind;
  /** Tells whose token this is. */
  identify(token: string): Promise<ChannelIdentity>;
  /** Waits for messages from this number on; asking for them again is safe. */
  listen(token: string, from: number, signal: AbortSignal): Promise<ChannelNews>;
  /** Sends a text in Markdown, of any length. */
  send(token: string, chatId: string, text: string): Promise<void>;
  /** Shows for some seconds that an answer is on its way. */
  showWorking(token: string, chatId: string): Promise<void>;
  /** The address where somebody begins to write to the account, with a code. */
  linkTo(handle: string, code: string): string;
}

interface ChannelIdentity {
  id: string;
  name: string;
  handle: string;
}

export interface ChannelNews {
  messages: ChannelMessage[];
  /** The number of the next message: all before it need never come again. */
  next: number;
}

/** What somebody has written to the account alone. */
export interface ChannelMessage {
  number: number;
  chatId: string;
  person: { id: string; name: string; language: string };
  /** The message's text; empty for pictures and the like. */
  text: string;
}

/** A failure of a platform. Never holds a token or an address, in which some platforms carry it. */
export class ChannelTrouble extends Error {
  readonly problem: ChannelProblem | "refused";
  readonly retryAfterMs: number | undefined;

  constructor(problem: ChannelTrouble["problem"], retryAfterMs?: number) {
    super(`channel: ${problem}`);
    this.problem = problem;
    this.retryAfterMs = retryAfterMs;
  }
}
