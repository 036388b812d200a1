import type { ConversationRecord } from "#protocol/api/im.ts";
import { type IMMessage, newMessage } from "./messages.ts";

/** A group of three as its members see it, for tests. */
export const conversationOf = (more: Partial<ConversationRecord> = {}): ConversationRecord => ({
  id: "c",
  organization_id: "o",
  participant_organization_id: null,
  space_id: null,
  space_name: "",
  is_team_space_channel: false,
  is_external: false,
  type: 2,
  name: "Launch",
  avatar_url: "",
  faces: [],
  member_count: 3,
  is_archived: false,
  last_message_at: null,
  last_message_preview: "",
  last_message_type: 1,
  last_message_card: "",
  last_message_reference: null,
  last_message_sender_id: "",
  last_message_sender_name: "",
  unread_count: 0,
  created_at: "2027-01-01T00:00:00.000Z",
  dm_peer_user_id: null,
  dm_peer_organization_id: null,
  dm_peer_membership_status: null,
  can_send: true,
  pinned: false,
  is_muted: false,
  labels: [],
  counted: 0,
  read_counted: 0,
  last_seq: 0,
  read_seq: 0,
  mention_seq: 0,
  my_role: 1,
  ...more,
});

/** The message with this number, which its own change brought. */
export const messageOf = (id: number, more: Partial<IMMessage> = {}): IMMessage =>
  newMessage({
    id,
    seq: id,
    revision: id,
    conversation_id: "c",
    sender_id: "ann",
    content: `message ${id}`,
    created_at: "2027-01-01T00:00:00.000Z",
    metadata: { message_ref: `m${id}` },
    ...more,
  });
