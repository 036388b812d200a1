import type { Identity } from "./session.ts";

export type ChannelJudge = (who: Identity, id: string) => boolean;

/**
 * Where the areas that own conversations and spaces say who may hear their channels. What happens in them is
 * published with the other events: types that begin with "im.", and the channel as the topic.
 */
export function createMessagingDesk() {
  const judges = new Map<string, ChannelJudge[]>();
  return {
    /** Opens channels made of this kind, a colon and an id. Those that no judge opens stay closed. */
    judgeChannels(kind: string, judge: ChannelJudge) {
      judges.set(kind, [...(judges.get(kind) ?? []), judge]);
    },
    mayHear(who: Identity, channel: string): boolean {
      const [, kind = "", id = ""] = /^([^:]+):(.+)$/.exec(channel) ?? [];
      return judges.get(kind)?.some((judge) => judge(who, id)) ?? false;
    },
  };
}

export type MessagingDesk = ReturnType<typeof createMessagingDesk>;
