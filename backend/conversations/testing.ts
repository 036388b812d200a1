import {
  type ChangedMessage,
  type ConversationPage,
  type ConversationRecord,
  IM,
  type MessagePage,
  type MessageRecord,
  type SendMessageRequest,
} from "#protocol/api/im.ts";
import { withQuery } from "#protocol/api/path.ts";
import { newId } from "#protocol/ids.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** A backend with one organisation, whose people write to each other. */
export async function startTalk<const Roles extends readonly OrganizationRole[]>(...roles: Roles) {
  const backend = await startTestBackend();
  const team = await backend.createTeam();
  const people: TestPerson[] = [];
  for (const role of roles) people.push(await team.add(role));
  return {
    backend,
    team,
    people: people as { -readonly [Place in keyof Roles]: TestPerson },
    talk: createTalk(backend, team.id),
  };
}

/** People of one organisation who write to each other. */
export function createTalk(backend: TestBackend, organizationId: string) {
  const as = <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
    backend.request<Data>(method, path, { token, body });

  /** What must succeed. */
  async function need<Data>(person: TestPerson, method: string, path: string, body?: object): Promise<Data> {
    const { data, status, message } = await as<Data>(person, method, path, body);
    if (status >= 300) throw new Error(`${method} ${path}: ${status} ${message}`);
    return data as Data;
  }

  const read = (person: TestPerson, id: string, query = {}) =>
    need<MessagePage>(person, "GET", withQuery(IM.MESSAGES(id), query));

  return {
    as,
    need,
    read,

    async group(maker: TestPerson, ...members: TestPerson[]): Promise<string> {
      const { conversation_id } = await need<{ conversation_id: string }>(maker, "POST", IM.CREATE, {
        organization_id: organizationId,
        name: "Launch",
        member_ids: members.map(({ id }) => id),
        client_request_id: newId(),
      });
      return conversation_id;
    },

    async direct(person: TestPerson, other: TestPerson): Promise<string> {
      const body = { organization_id: organizationId, user_id: other.id };
      return (await need<{ conversation_id: string }>(person, "POST", IM.DIRECT, body)).conversation_id;
    },

    async say(
      person: TestPerson,
      id: string,
      content: string,
      more: Partial<SendMessageRequest> = {},
    ): Promise<MessageRecord> {
      const body = { client_request_id: newId(), content, ...more };
      return (await need<ChangedMessage>(person, "POST", IM.SEND(id), body)).message;
    },

    /** The words in a conversation as this person reads them. */
    async words(person: TestPerson, id: string, query = {}): Promise<string[]> {
      const { messages } = await read(person, id, query);
      return messages.filter(({ sender_type }) => sender_type !== "system").map(({ content }) => content);
    },

    list: (person: TestPerson) =>
      need<ConversationPage>(person, "GET", withQuery(IM.CONVERSATIONS, { organization_id: organizationId })),

    async seen(person: TestPerson, id: string): Promise<ConversationRecord> {
      return need<ConversationRecord>(person, "GET", IM.CONVERSATION(id));
    },
  };
}
