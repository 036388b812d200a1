import type { Secrets } from "./secrets.ts";

/**
 * Addresses and offers that end by themselves carry what they stand for, signed; there is no table of them. Whoever reads
 * one asks anew whether the right to it still holds.
 */
export function createTickets(secrets: Secrets, now: () => number) {
  return {
    /** A text for addresses, which says this until then. */
    give(purpose: string, data: unknown, until: number): string {
      const text = Buffer.from(JSON.stringify([until, data])).toString("base64url");
      return `${text}.${secrets.sign(purpose, text)}`;
    },

    /** What a ticket stands for; nothing for one that has run out, or was given for something else. */
    read<Data>(purpose: string, ticket: string): Data | undefined {
      const [text = "", signature = ""] = ticket.split(".");
      if (!secrets.matches(purpose, text, signature)) return undefined;
      const [until, data] = JSON.parse(Buffer.from(text, "base64url").toString()) as [number, Data];
      return until > now() ? data : undefined;
    },
  };
}

export type Tickets = ReturnType<typeof createTickets>;
