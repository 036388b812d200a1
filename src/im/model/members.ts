import { useEffect } from "react";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { useIMStore } from "../useIMStore.ts";
import type { IMConversationMember } from "./conversations.ts";

type Kind = Partial<Pick<IMConversationMember, "member_type" | "user_id" | "agent_id">>;

export const isAgentMember = ({ member_type, user_id, agent_id }: Kind): boolean =>
  member_type === "agent" || (!user_id && Boolean(agent_id));

export const idOfMember = ({ user_id, agent_id }: Kind): string => user_id || agent_id || "";

export function splitMembersByKind<Member extends Kind>(
  members: readonly Member[],
): { humans: Member[]; agents: Member[] } {
  return {
    humans: members.filter((member) => !isAgentMember(member)),
    agents: members.filter(isAgentMember),
  };
}

export function countMembersByKind(members: readonly Kind[]): { human: number; agent: number } {
  const agent = members.filter(isAgentMember).length;
  return { human: members.length - agent, agent };
}

/** The name of whoever has brought the agent; empty for people. */
export const getAgentOwnerName = (member: IMConversationMember | undefined): string =>
  member && isAgentMember(member) ? (member.owner_display_name?.trim() ?? "") : "";

export const isAgentOffline = (member: IMConversationMember | undefined): boolean =>
  member !== undefined && isAgentMember(member) && member.is_execution_online === false;

/** The organisation for which members from elsewhere speak, as long as they are of one. */
export function externalOrganizationLabel(members: readonly IMConversationMember[]): string {
  const names = new Set(members.flatMap(({ organization_name: name }) => name?.trim() || []));
  return names.size === 1 ? [...names][0]! : "";
}

const NO_MEMBERS: readonly IMConversationMember[] = [];

/** The members of a conversation, loaded at first sight. */
export function useMembers(conversationId: string): readonly IMConversationMember[] {
  const members = useIMStore((state) => state.conversationMembers[conversationId]);
  const isMissing = !members;
  const isConnected = useIMStatusStore(({ status }) => status === "connected");
  useEffect(() => {
    // also once a connection is back that was away when they were asked for
    if (isMissing)
      void useIMStore
        .getState()
        .refreshConversationMembers(conversationId)
        .catch(() => undefined);
  }, [conversationId, isMissing, isConnected]);
  return members ?? NO_MEMBERS;
}
