import { z } from "zod";

/** What clients send, as it must look before anything acts on it: one request a line. */

const channel = z.string().min(1).max(255);
const position = { recover: z.boolean(), offset: z.number().int().nonnegative(), epoch: z.string() };

const command = z
  .object({
    id: z.number().int().positive(),
    connect: z
      .object({
        token: z.string(),
        data: z.object({ token: z.string() }),
        subs: z.record(channel, z.object(position).partial()),
      })
      .partial(),
    subscribe: z.object({ ...z.object({ ...position, join_leave: z.boolean() }).partial().shape, channel }),
    unsubscribe: z.object({ channel }),
    presence: z.object({ channel }),
    refresh: z.object({ token: z.string() }),
  })
  .partial();

export type Command = z.infer<typeof command>;

/** Reads a client's requests; nothing when it is not the protocol. */
export function readCommands(text: string): Command[] | undefined {
  try {
    const lines = text.split("\n").filter((line) => line.trim() !== "");
    return lines.map((line) => command.parse(JSON.parse(line)));
  } catch {
    return undefined;
  }
}
