import { setTimeout as sleep } from "node:timers/promises";
import { partsOf } from "../core/partsOf.ts";
import { SECOND } from "../core/time.ts";
import { type ChannelAdapter, type ChannelMessage, ChannelTrouble } from "./adapter.ts";

const TELEGRAM = "https://api.telegram.org";

/** How long the platform holds a question open, in seconds; our own patience is longer. */
const HOLD_S = 50;
const PATIENCE_MS = 10 * SECOND;
/** How long one message is at most: a little less than the platform takes. */
const LONGEST = 4_000;
const TRIES = 4;

interface Answer<Result> {
  ok: boolean;
  result?: Result;
  error_code?: number;
  parameters?: { retry_after?: number };
}

interface Update {
  update_id: number;
  message?: {
    chat: { id: number; type: string };
    from?: { id: number; is_bot: boolean; first_name: string; last_name?: string; language_code?: string };
    text?: string;
    caption?: string;
  };
}

/** Bots of Telegram, asked for news by long questions. They answer people who write to them, and no groups. */
export function createTelegram(address = TELEGRAM): ChannelAdapter {
  return {
    kind: "telegram",
    linkTo: (handle, code) => `https://t.me/${handle}?start=${code}`,

    async identify(token) {
      const { id, first_name, username } = await ask<{ id: number; first_name: string; username: string }>(
        token,
        "getMe",
      );
      return { id: String(id), name: first_name, handle: username };
    },

    async listen(token, from, signal) {
      const question = { offset: from, timeout: HOLD_S, allowed_updates: ["message"] };
      const updates = await ask<Update[]>(token, "getUpdates", question, { signal, holdMs: HOLD_S * SECOND });
      const next = Math.max(from, ...updates.map(({ update_id }) => update_id + 1));
      // some come twice
      return { messages: updates.filter(({ update_id }) => update_id >= from).flatMap(messageOf), next };
    },

    async send(token, chatId, text) {
      const chat_id = Number(chatId);
      try {
        await insist(token, "sendRichMessage", { chat_id, rich_message: { markdown: text } });
      } catch (error) {
        if ((error as ChannelTrouble).problem === "unreachable") throw error;
        // as it was written, where its form isn't understood
        for (const part of partsOf(text, LONGEST))
          await insist(token, "sendMessage", { chat_id, text: part });
      }
    },

    showWorking: (token, chatId) =>
      ask(token, "sendChatAction", { chat_id: Number(chatId), action: "typing" }).then(() => undefined),
  };

  /** Waits where Telegram wants that, and over a cut line. */
  async function insist(token: string, method: string, body: object): Promise<void> {
    for (let tries = 1; ; tries++)
      try {
        return void (await ask(token, method, body));
      } catch (error) {
        const { problem, retryAfterMs = tries * SECOND } = error as ChannelTrouble;
        if (problem !== "unreachable" || tries === TRIES) throw error;
        await sleep(retryAfterMs, undefined, { ref: false });
      }
  }

  async function ask<Result>(
    token: string,
    method: string,
    body: object = {},
    { signal, holdMs = 0 }: { signal?: AbortSignal; holdMs?: number } = {},
  ): Promise<Result> {
    const patience = AbortSignal.timeout(holdMs + PATIENCE_MS);
    let told: Answer<Result>;
    try {
      const response = await fetch(`${address}/bot${token}/${method}`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
        redirect: "error",
        signal: signal ? AbortSignal.any([patience, signal]) : patience,
      });
      told = (await response.json()) as Answer<Result>;
    } catch {
      // what failed names the address, and that holds the token
      throw new ChannelTrouble("unreachable");
    }
    if (told.ok) return told.result as Result;
    throw troubleOf(told);
  }
}

/** A token is a part of the address: nothing else may become one. */
export const isTelegramToken = (token: string): boolean => /^\d{3,20}:[\w-]{20,100}$/.test(token);

function troubleOf({ error_code: code = 0, parameters }: Answer<unknown>): ChannelTrouble {
  if (code === 401 || code === 404) return new ChannelTrouble("token_refused");
  if (code === 409) return new ChannelTrouble("used_elsewhere");
  if (code === 429) return new ChannelTrouble("unreachable", (parameters?.retry_after ?? 1) * SECOND);
  return new ChannelTrouble(code >= 500 ? "unreachable" : "refused");
}

function messageOf({ update_id, message }: Update): ChannelMessage[] {
  if (!message?.from || message.from.is_bot || message.chat.type !== "private") return [];
  const { id, first_name, last_name, language_code = "en" } = message.from;
  const name = [first_name, last_name].filter(Boolean).join(" ");
  return [
    {
      number: update_id,
      chatId: String(message.chat.id),
      person: { id: String(id), name, language: language_code },
      text: message.text ?? "",
    },
  ];
}
