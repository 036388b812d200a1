import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ChangedMessage,
  type ConversationPage,
  IM,
  type MessagePage,
  type MessageRecord,
  type SendMessageRequest,
} from "#protocol/api/im.ts";
import { withQuery } from "#protocol/api/path.ts";
import { newId } from "#protocol/ids.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let ann: TestPerson;
let ben: TestPerson;
let eve: TestPerson;

beforeAll(async () => {
  backend = await startTestBackend();
  team = await backend.createTeam();
  ann = team.owner;
  ben = await team.add("viewer");
  eve = await team.add("editor");
});
afterAll(() => backend.close());

const as = <Data>(person: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token: person.token, body });

async function need<Data>(person: TestPerson, method: string, path: string, body?: object): Promise<Data> {
  const { data, status, message } = await as<Data>(person, method, path, body);
  if (status !== 200) throw new Error(`${method} ${path}: ${status} ${message}`);
  return data as Data;
}

const createGroup = async (maker: TestPerson, ...members: TestPerson[]) =>
  (
    await need<{ conversation_id: string }>(maker, "POST", IM.CREATE, {
      organization_id: team.id,
      name: "Launch",
      member_ids: members.map(({ id }) => id),
      client_request_id: newId(),
    })
  ).conversation_id;

const say = async (person: TestPerson, id: string, content: string, more: Partial<SendMessageRequest> = {}) =>
  (
    await need<ChangedMessage>(person, "POST", IM.SEND(id), {
      client_request_id: newId(),
      content,
      ...more,
    })
  ).message;

const read = (person: TestPerson, id: string, query = {}) =>
  need<MessagePage>(person, "GET", withQuery(IM.MESSAGES(id), query));
const wordsOf = (messages: readonly MessageRecord[]) =>
  messages.filter(({ sender_type }) => sender_type !== "system").map(({ content }) => content);
const list = (person: TestPerson) =>
  need<ConversationPage>(person, "GET", withQuery(IM.CONVERSATIONS, { organization_id: team.id }));

it("are open to those who are in them, and to nobody else", async () => {
  const id = await createGroup(ann, ben);
  await say(ann, id, "hello");
  expect(wordsOf((await read(ben, id)).messages)).toEqual(["hello"]);
  expect((await list(ben)).conversations[0]).toMatchObject({ id, unread_count: 1, my_role: 1 });
  for (const path of [IM.CONVERSATION(id), IM.MESSAGES(id), IM.PINS(id)])
    expect((await as(eve, "GET", path)).status).toBe(404);
});
