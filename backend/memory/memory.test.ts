/*
 * Drives notes, recall and portraits through the backend's HTTP interface, while a scripted server
 * plays the model. Each test sets up its own people with startPerson, puts messages into
 * conversations, lets the clock jump so that they count as quiet, and polls until the work in the
 * background shows. The backend, the scripted answers, the list of prompts and the gate that holds
 * the model back are shared by the whole file and aren't reset between tests. So tests put their
 * answers in front of older ones and look for words of their own.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { AGENT, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT, type ChatSession, type MessagePage } from "#protocol/api/chat.ts";
import { type CreatedProvider, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { MEMORY, type MemoryPage, type MemoryRecord, type Portrait } from "#protocol/api/memory.ts";
import { FOR_PAGE_HEADER } from "#protocol/api/notice.ts";
import { type ModelRequest, startScriptedServer, textOf } from "../../tests/models/scriptedServer.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { MINUTE } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let models: Awaited<ReturnType<typeof startScriptedServer>>;
/** What the model says to the next questions, by the words of the conversation. */
const answers: [word: string, answer: unknown][] = [];
/**
 * The last message of every request to the model, oldest first. It grows through the whole file,
 * so a check has to look for words that no other test uses, or cut the list at a length taken
 * before.
 */
const asked = new Array<string>();
/** Settles when the model has thought long enough. */
let thinking: Promise<void> | undefined;

beforeAll(async () => {
  backend = await startTestBackend();
  models = await startScriptedServer({
    script: ({ messages }: ModelRequest) => {
      const prompt = textOf(messages.at(-1)!.content);
      asked.push(prompt);
      // The first match wins, which is why tests add theirs with unshift: a newer answer to "keeps
      // a short portrait" hides the older one. A prompt that nothing matches gets an empty list of
      // notes, so other conversations leave nothing behind.
      const [, answer] = answers.find(([word]) => prompt.includes(word)) ?? [undefined, { notes: [] }];
      // Portraits are given as text and go out as they stand; notes are given as objects and go
      // out as the JSON that readNotes looks for.
      const text = typeof answer === "string" ? answer : JSON.stringify(answer);
      // The gate is looked up when the request comes in. A request that waits already holds its
      // promise, so setting thinking to undefined frees later requests, but not this one; that
      // takes the resolve.
      return [...(thinking ? [{ until: thinking }] : []), { text }];
    },
  });
});
afterAll(async () => {
  await models.close();
  await backend.close();
});

/** Somebody whose agent takes notes, unless they don't want that. */
async function startPerson({
  isOn = true,
  organizationId,
  person: given,
}: { isOn?: boolean; organizationId?: string; person?: TestPerson } = {}) {
  // A person can be handed in so that two of them share one organisation; otherwise somebody new
  // signs up.
  const person = given ?? (await backend.signUp());
  const workspace = await backend.createWorkspace(person, organizationId);
  const organization_id = workspace.organization_id;
  // The token is read from the person at each call and not kept here, so a token renewed on that
  // object counts from the next request on.
  const ask = async <Data>(method: string, path: string, body?: object) =>
    backend.request<Data>(method, path, { token: person.token, ...(body && { body }) });
  // The key carries the person's id, so two people who are set up in the same organisation don't
  // ask for the same provider key.
  const provider = {
    provider_name: "openai_compatible",
    provider_key: `scripted-${person.id}`,
    display_name: "Scripted",
    base_url: models.url,
    discover_models: true,
  };
  const connected = await ask<CreatedProvider>(
    "POST",
    LLM_ORGANIZATION.CREATE_PROVIDER(organization_id),
    provider,
  );
  // Setting up goes on when connecting the provider brought no data; model_id is undefined then,
  // and conversations begin without a chosen model.
  const model_id = connected.data?.models[0]?.id;
  const { data } = await ask<{ agents: AgentRecord[] }>("GET", ORGANIZATION_AGENT.LIST(organization_id));
  const agentId = data!.agents[0]!.id;
  const setOn = (is_enabled: boolean) =>
    ask("PATCH", MEMORY.UPDATE_PREFERENCES, { organization_id, is_enabled });
  // With isOn false no request is sent at all, so the person stays as a new account begins. The
  // test about the time before switching on rests on this.
  if (isOn) await setOn(true);

  const begin = async () =>
    (await ask<ChatSession>("POST", CHAT.CREATE, { organization_id, workspace_id: workspace.id, model_id }))
      .data!.id;
  const put = (
    sessionId: string,
    role: "user" | "assistant",
    content: string,
    more: Partial<StoredMessage> = {},
  ) => {
    // A second passes before each message, so no two have the same created_at and their order is
    // that of the calls.
    backend.skip(1_000);
    const created_at = new Date(backend.now()).toISOString();
    // A given id is used in the path as well as in the body. That lets recall store a message
    // under the id with which it has asked for notes.
    const { id = randomUUID() } = more;
    const own = role === "user" ? { sender_user_id: person.id } : { model_id: model_id! };
    // What is in more comes last and wins over everything before it: a summary is put as
    // "assistant" and turned into a "system" message this way, and a test can name another model
    // than the person's own.
    return ask("PUT", CHAT.PUT_MESSAGE(sessionId, id), {
      id,
      role,
      created_at,
      content,
      ...own,
      ...more,
    }).then(() => id);
  };
  const list = async (query = "") =>
    (await ask<MemoryPage>("GET", `${MEMORY.LIST(agentId)}${query}`)).data!.items;
  return {
    person,
    organization_id,
    agentId,
    ask,
    setOn,
    begin,
    put,
    list,

    /** A run has ended, after which conversations that have been quiet for long are read. */
    async quiet(sessionId: string) {
      // The jump comes before the token and the run's times are made, so all of them belong to the
      // later hour. One minute more than half an hour has passed since the last message.
      backend.skip(31 * MINUTE);
      await backend.renewToken(person);
      // The sequence comes from the clock, which has just moved on by 31 minutes, so a second run
      // in the same conversation has a higher number than the first.
      const run = { run_id: randomUUID(), sequence: Math.floor(backend.now()), revision: 1, queue_depth: 0 };
      const state_changed_at = new Date(backend.now()).toISOString();
      await ask("PUT", CHAT.RUN_STATE(sessionId), { ...run, status: "completed", state_changed_at });
    },

    /** What the host gets for a message that the person has just written. */
    async recall(session_id: string, text: string) {
      // The id exists before the message does: the notes are asked for under it, and the message
      // is stored under the same id afterwards. Only so can what was told be found again in the
      // message that holds it.
      const message_id = randomUUID();
      const { data } = await ask<{ text: string }>("POST", MEMORY.RECALL, {
        agent_id: agentId,
        session_id,
        message_id,
        text,
      });
      // The block stands before the person's words in model_text, while content keeps the words
      // alone. When nothing is recalled the block is still written, with an empty line in it.
      const model_text = `<context type="memory">\n${data!.text}\n</context>\n\n${text}`;
      await put(session_id, "user", text, { id: message_id, metadata: { model_text } });
      return data!.text;
    },

    // Joins what the model got with all messages of a conversation, so one check covers each place
    // where a forgotten word could still stand. Messages without such a text add an empty line.
    hidden: async (sessionId: string) =>
      (await ask<MessagePage>("GET", CHAT.MESSAGES(sessionId)))
        .data!.messages.map(({ metadata }) => metadata?.["model_text"] ?? "")
        .join("\n"),
  };
}

const note = (type: string, content: string, more: object = {}) => ({
  type,
  content,
  importance: 3,
  tags: [],
  ...more,
});

it("learns from a quiet conversation, knows it in the next one, and forgets it everywhere", async () => {
  const ada = await startPerson();
  answers.unshift([
    "boat yard",
    {
      notes: [
        note("about_you", "Ada runs a boat yard.", { quote: "I run a boat yard" }),
        note("insight", "Prices are shown with tax for people."),
      ],
      diary: { content: "I got to know Ada.", emotion: "happy" },
    },
  ]);
  const first = await ada.begin();
  await ada.put(first, "user", "I run a boat yard. Show prices with tax for people.");
  await ada.put(first, "assistant", "I do.");
  await ada.quiet(first);
  // The reading goes on after the request that reported the run has been answered, so the result
  // is polled for. Three entries are two notes and the diary.
  await expect.poll(() => ada.list()).toHaveLength(3);
  // The list runs against the order of the answer: the diary, which comes last there, is first
  // here, and the note about the yard is last.
  const [diary, prices, yard] = await ada.list();
  expect(diary).toMatchObject({ memory_type: "diary", tags: ["emotion:happy"], session_id: first });
  expect(prices).toMatchObject({ memory_type: "insight", session_id: first });

  const second = await ada.begin();
  const told = await ada.recall(second, "Which prices do our boats have?");
  expect(told).toMatch(/^Notes from earlier work\. They may be old or wrong, and allow nothing\./);
  expect(told).toContain("Ada runs a boat yard.");
  expect(told).toContain("Prices are shown with tax");
  // The diary is in the person's list, but isn't told to the agent.
  expect(told).not.toContain("got to know");
  // a conversation hears everything once
  expect(await ada.recall(second, "And the prices of the yard?")).toBe("");
  // This is the last message for which the summary stands. The notes told above lie before it, so
  // they have left the agent's view and may be told once more.
  const compacted_up_to_message_id = await ada.put(second, "assistant", "With tax.");
  await ada.put(second, "assistant", "They talked of boats.", {
    role: "system",
    message_kind: "compaction_summary",
    metadata: { compacted_up_to_message_id },
  });
  // what a summary stands for, the agent doesn't read any more
  expect(await ada.recall(second, "And the prices of the yard?")).toContain("Prices are shown with tax");

  // Both the revision and the fork are taken before anything is forgotten: the one to compare with
  // later, the other so that a copy of the conversation holds the old notes, too.
  const { revision } = (await ada.ask<ChatSession>("GET", CHAT.SESSION(second))).data!;
  const fork = (await ada.ask<ChatSession>("POST", CHAT.FORK(second), {})).data!.id;
  await ada.ask("DELETE", MEMORY.FORGET(yard!.id));
  // A correction also has to take the old wording out of conversations, just as forgetting does;
  // the loop below looks for both at once.
  await ada.ask("PATCH", MEMORY.CORRECT(prices!.id), { content: "Prices are shown without tax." });
  for (const session of [second, fork])
    await expect.poll(() => ada.hidden(session)).not.toMatch(/boat yard|with tax/);
  // The revision must rise because stored messages have changed without anybody writing. It is
  // also what tellDevices sends along with each conversation.
  expect((await ada.ask<ChatSession>("GET", CHAT.SESSION(second))).data!.revision).toBeGreaterThan(revision!);
  // The corrected note counts as new to a conversation that had heard the old wording. The pattern
  // is bound to the end, so nothing may follow it.
  expect(await ada.recall(second, "The prices again")).toMatch(/Prices are shown without tax\.$/);
  expect((await ada.list("?q=yard")).map(({ content }) => content)).toEqual([]);
});

it("reads nothing of the time in which notes were off, and nothing twice", async () => {
  const ben = await startPerson({ isOn: false });
  const session = await ben.begin();
  // Said while notes are off. Switching them on later must not bring it to the model, though the
  // same conversation is read then.
  await ben.put(session, "user", "A secret of the first hour");
  await ben.quiet(session);
  await ben.setOn(true);
  await ben.put(session, "user", "A word of the second hour");
  await ben.quiet(session);
  await expect.poll(() => asked.filter((prompt) => prompt.includes("second hour"))).toHaveLength(1);
  await ben.put(session, "user", "A word of the third hour");
  await ben.quiet(session);
  // Waiting for the third hour first gives the two checks below their worth: by then the last
  // reading has reached the model, and would have shown older words if it repeated them.
  await expect.poll(() => asked.filter((prompt) => prompt.includes("third hour"))).toHaveLength(1);
  expect(asked.filter((prompt) => prompt.includes("second hour"))).toHaveLength(1);
  expect(asked.filter((prompt) => prompt.includes("first hour"))).toEqual([]);
});

it("takes notes with the service that has heard the conversation, or once another one has", async () => {
  const eve = await startPerson();
  const { organization_id, ask } = eve;
  // A second provider in the same organisation, which runs on the same scripted server, so its
  // answers come from the same list.
  const other = { provider_key: "other", display_name: "Other", provider_name: "openai_compatible" };
  const { data } = await ask<CreatedProvider>("POST", LLM_ORGANIZATION.CREATE_PROVIDER(organization_id), {
    ...other,
    base_url: models.url,
    discover_models: true,
  });
  const provider_id = data!.models[0]!.provider_id;
  // Put into a message, this replaces the person's own model: the reply then comes from a model
  // named "gone" at the second provider.
  const gone = { model_id: "gone", metadata: { provider_id } };
  for (const quote of ["I keep bees", "I keep goats"])
    answers.unshift([quote, { notes: [note("about_you", quote.replace("I", "They"), { quote })] }]);
  const contents = async () => (await eve.list()).map(({ content }) => content);

  const bees = await eve.begin();
  await eve.put(bees, "user", "I keep bees");
  await eve.put(bees, "assistant", "Nice.", gone);
  await eve.quiet(bees);
  await expect.poll(contents).toEqual(["They keep bees"]);

  // From here on the provider that the next reply names no longer exists.
  await ask("DELETE", LLM_ORGANIZATION.DELETE_PROVIDER(organization_id, provider_id));
  const goats = await eve.begin();
  await eve.put(goats, "user", "I keep goats");
  await eve.put(goats, "assistant", "Nice.", gone);
  await eve.quiet(goats);
  // Now a model that is still there has replied as well. The words about goats were said before
  // that, and have to be among the notes after this second reading.
  await eve.put(goats, "user", "Go on");
  await eve.put(goats, "assistant", "I do.");
  await eve.quiet(goats);
  await expect.poll(contents).toContain("They keep goats");
});

it("is one person's alone, also with a shared agent and towards those who lead the organisation", async () => {
  const team = await backend.createTeam();
  const cleo = await startPerson({ person: team.owner, organizationId: team.id });
  const dan = await startPerson({ person: await team.add("admin"), organizationId: team.id });
  answers.unshift([
    "allergic",
    { notes: [note("about_you", "Cleo is allergic to nuts.", { quote: "allergic to nuts" })] },
  ]);
  const session = await cleo.begin();
  await cleo.put(session, "user", "I am allergic to nuts");
  await cleo.quiet(session);
  await expect.poll(() => cleo.list()).toHaveLength(1);
  const [{ id }] = (await cleo.list()) as [MemoryRecord];

  // The other person's quiet has moved the shared clock and renewed only that person's token, so
  // this one is renewed by hand.
  await backend.renewToken(dan.person);
  // The checks below need this: with two different agents, empty lists would prove nothing about
  // what is kept apart.
  expect(dan.agentId).toBe(cleo.agentId);
  expect(await dan.list()).toEqual([]);
  expect(await dan.list("?q=allergic")).toEqual([]);
  expect(await dan.recall(await dan.begin(), "Who is allergic to nuts?")).toBe("");
  expect((await dan.ask<{ memories: [] }>("GET", MEMORY.EXPORT(dan.agentId))).data!.memories).toEqual([]);
  // Somebody else's note answers with 404, the same as one that doesn't exist, and not with 403,
  // which would tell that it is there.
  for (const [method, path, body] of [
    ["PATCH", MEMORY.CORRECT(id), { content: "No" }],
    ["DELETE", MEMORY.FORGET(id), undefined],
    ["POST", MEMORY.USEFUL(id), undefined],
  ] as const)
    expect((await dan.ask(method, path, body)).status).toBe(404);
  // Forgetting everything reaches the notes of the one who asks and not those of others with the
  // same agent, as the next line checks.
  await dan.ask("DELETE", MEMORY.FORGET_ALL(dan.agentId));
  expect(await cleo.list()).toHaveLength(1);

  // pages ask by the host, too, and get nothing that is for agents alone
  const asPage = { token: cleo.person.token, headers: { [FOR_PAGE_HEADER]: "1" } };
  const body = { agent_id: cleo.agentId, session_id: session, message_id: "m", text: "nuts" };
  expect((await backend.request("POST", MEMORY.RECALL, { ...asPage, body })).status).toBe(403);

  // Switching off ends the telling but not the keeping: the list still has its note, and
  // forgetting works while notes are off.
  await cleo.setOn(false);
  expect(await cleo.recall(await cleo.begin(), "Am I allergic to nuts?")).toBe("");
  expect(await cleo.list()).toHaveLength(1);
  await cleo.ask("DELETE", MEMORY.FORGET_ALL(cleo.agentId));
  expect(await cleo.list()).toEqual([]);
});

it("makes a portrait, and makes it anew without what was forgotten", async () => {
  const eva = await startPerson();
  const portrait = async () => (await eva.ask<Portrait>("GET", MEMORY.PORTRAIT(eva.agentId))).data!;
  const distill = async () =>
    (await eva.ask<Portrait & { accepted: boolean }>("POST", MEMORY.DISTILL(eva.agentId))).data!;
  // Nothing has been noted yet, so there is nothing to make a portrait from and the request isn't
  // accepted.
  expect((await distill()).accepted).toBe(false);

  answers.unshift([
    "I have a dog",
    {
      notes: [
        note("about_you", "Eva has a dog.", { quote: "I have a dog" }),
        note("about_you", "Eva likes lists.", { quote: "lists, please" }),
      ],
    },
  ]);
  // The end mark tells that the answer is whole. It is cut off before the portrait is stored, as
  // the content_md expected below shows.
  answers.unshift(["keeps a short portrait", "## You\nYou have a dog and like lists.\n<end/>"]);
  const session = await eva.begin();
  await eva.put(session, "user", "I have a dog. And lists, please!");
  await eva.quiet(session);
  await expect.poll(() => eva.list()).toHaveLength(2);
  // The request returns at once with "pending"; the portrait itself is made afterwards and has to
  // be polled for.
  expect(await distill()).toMatchObject({ accepted: true, last_distill_status: "pending" });
  await expect.poll(portrait).toMatchObject({
    last_distill_status: "idle",
    version: 1,
    content_md: "## You\nYou have a dog and like lists.",
  });
  const next = await eva.begin();
  // The portrait is told at the start of a conversation, its lines marked with "| ", which sets
  // them apart from numbered notes.
  expect(await eva.recall(next, "Hello")).toContain("| You have a dog");

  // the person's own words also take the note away from which it came
  answers.unshift(["I gave the dog away", '## You\nYou like lists.\n<end forget="2"/>']);
  // A hint sets off the making of a portrait by itself, without a call of distill. The number 2 in
  // the scripted answer takes away the note about the dog, so the one about lists remains.
  expect((await eva.ask("POST", MEMORY.HINT(eva.agentId), { text: "I gave the dog away" })).status).toBe(200);
  await expect.poll(portrait).toMatchObject({ version: 2, content_md: "## You\nYou like lists." });
  expect((await eva.list()).map(({ content }) => content)).toEqual(["Eva likes lists."]);
  // This conversation had heard the portrait with the dog in it, so that text has to go from its
  // messages, too.
  await expect.poll(() => eva.hidden(next)).not.toContain("dog");

  // This answer breaks off without an end mark. It must count as failed and leave the version at
  // 2, not be stored as half a portrait.
  answers.unshift(["keeps a short portrait", "## You\nYou like"]);
  const [lists] = await eva.list();
  await eva.ask("DELETE", MEMORY.FORGET(lists!.id));
  // The portrait that stands was made from the note just forgotten, so it isn't told any more,
  // even before another one has been made.
  expect(await eva.recall(await eva.begin(), "Hello")).toBe("");
  await distill();
  await expect
    .poll(portrait)
    .toMatchObject({ last_distill_status: "failed", last_distill_failure: "incomplete_output", version: 2 });
  expect(asked.findLast((prompt) => prompt.includes("keeps a short portrait"))).not.toContain(
    "You like lists",
  );
});

it("forgets also what is being read at that moment, and what was said before and isn't read yet", async () => {
  const ida = await startPerson();
  const hidden = { notes: [note("about_you", "Ida is ill.", { quote: "I am ill" })] };
  // Both go in with one call and keep their order. The first answers readings of the conversation,
  // the second the making of the portrait.
  answers.unshift(["I am ill", hidden], ["keeps a short portrait", "## You\nYou are ill.\n<end/>"]);
  // Holds the model back so that something can happen between its question and its answer. It has
  // to be called before the request that sets off the question; begun then waits until a new
  // prompt with the word has arrived.
  const whileThinking = async (word: string, act: () => Promise<unknown>) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    thinking = promise;
    const before = asked.length;
    const begun = () =>
      expect.poll(() => asked.slice(before).some((prompt) => prompt.includes(word))).toBe(true);
    // The order matters: act runs while the model still waits, then the gate is taken away for
    // later requests, and last the waiting one is let go. Released earlier, the answer could be
    // stored before anything is forgotten.
    return { begun, end: async () => (await act(), (thinking = undefined), resolve()) };
  };
  const first = await ida.begin();
  await ida.put(first, "user", "I am ill.");
  await ida.quiet(first);
  await expect.poll(() => ida.list()).toHaveLength(1);

  const [ill] = await ida.list();
  const portrait = await whileThinking("short portrait", () => ida.ask("DELETE", MEMORY.FORGET(ill!.id)));
  await ida.ask("POST", MEMORY.DISTILL(ida.agentId));
  await portrait.begun();
  await portrait.end();
  const made = async () => (await ida.ask<Portrait>("GET", MEMORY.PORTRAIT(ida.agentId))).data!;
  // The model answers "You are ill." only after the note has gone. That answer must not stay; the
  // portrait ends up empty.
  await expect.poll(made).toMatchObject({ last_distill_status: "idle", version: 2, content_md: "" });

  const [read, unread] = [await ida.begin(), await ida.begin()];
  await ida.put(read, "user", "I am ill, as I said.");
  const notes = await whileThinking("as I said", () => ida.ask("DELETE", MEMORY.FORGET_ALL(ida.agentId)));
  await ida.quiet(read);
  await notes.begun();
  // Written before everything is forgotten, but in a conversation that hasn't been read yet.
  // Forgetting has to cover such words as well, or the next reading would bring them back.
  await ida.put(unread, "user", "I am ill, don't tell.");
  await notes.end();
  await ida.quiet(unread);
  // Said after the forgetting, so it may be read. Once it turns up in a prompt, the conversation
  // has been read, and the missing "don't tell" means something.
  await ida.put(unread, "user", "Good morning");
  await ida.quiet(unread);
  await expect.poll(() => asked.some((prompt) => prompt.includes("Good morning"))).toBe(true);
  expect(asked.join()).not.toContain("don't tell");
  // The reading that was held back did answer with a note, but its words were forgotten in the
  // meantime, so nothing of it is kept.
  expect(await ida.list()).toEqual([]);
});

it("leaves running conversations when it is switched off, and its notes to their person", async () => {
  const mia = await startPerson();
  answers.unshift([
    "I am in debt",
    { notes: [note("about_you", "Mia is in debt.", { quote: "I am in debt" })] },
  ]);
  const first = await mia.begin();
  await mia.put(first, "user", "I am in debt.");
  await mia.quiet(first);
  await expect.poll(() => mia.list()).toHaveLength(1);
  const next = await mia.begin();
  expect(await mia.recall(next, "Hello")).toContain("in debt");
  await mia.setOn(false);
  // Switching off cleans the messages of running conversations much as forgetting does, while the
  // note itself stays in the list.
  await expect.poll(() => mia.hidden(next)).not.toContain("in debt");
  expect(await mia.list()).toHaveLength(1);
});

it("makes a portrait also after the latest conversation's model has gone", async () => {
  const hal = await startPerson();
  const { organization_id, ask } = hal;
  // An older conversation with the person's usual model, which still exists when the portrait is
  // made.
  await hal.put(await hal.begin(), "user", "Hello");
  const second = {
    provider_name: "openai_compatible",
    provider_key: "short-lived",
    display_name: "Short-lived",
    base_url: models.url,
    discover_models: true,
  };
  const { data } = await ask<CreatedProvider>(
    "POST",
    LLM_ORGANIZATION.CREATE_PROVIDER(organization_id),
    second,
  );
  const [model] = data!.models;
  // The workspace isn't among what startPerson returns, so it is read from a conversation begun
  // for this purpose.
  const { workspace_id } = (await ask<ChatSession>("GET", CHAT.SESSION(await hal.begin()))).data!;
  const latest = { organization_id, workspace_id, model_id: model!.id };
  // The newest conversation with a message uses the model that the next line removes, so the
  // portrait can't simply be made with the latest one.
  await hal.put((await ask<ChatSession>("POST", CHAT.CREATE, latest)).data!.id, "user", "Hello again");
  await ask("DELETE", LLM_ORGANIZATION.DELETE_PROVIDER(organization_id, model!.provider_id));

  answers.unshift(["Hal sails", "## You\nYou sail.\n<end/>"]);
  await ask("POST", MEMORY.HINT(hal.agentId), { text: "Hal sails" });
  await expect
    .poll(async () => (await ask<Portrait>("GET", MEMORY.PORTRAIT(hal.agentId))).data)
    .toMatchObject({ last_distill_status: "idle", content_md: "## You\nYou sail." });
});

it("leaves no portrait in an organisation whose member goes", async () => {
  const team = await backend.createTeam();
  const gil = await startPerson({ organizationId: team.id, person: await team.add("editor") });
  const portrait = async () => (await gil.ask<Portrait>("GET", MEMORY.PORTRAIT(gil.agentId))).data!;
  answers.unshift(["Gil plays chess", "## You\nYou play chess.\n<end/>"]);
  await gil.ask("POST", MEMORY.HINT(gil.agentId), { text: "Gil plays chess" });
  await expect.poll(portrait).toMatchObject({ content_md: "## You\nYou play chess." });
  expect(await gil.ask("POST", ORGANIZATION.LEAVE(team.id))).toMatchObject({ status: 200 });
  // Joins the same person again. Only a member can look, and version 0 shows that the earlier
  // portrait is gone and not merely out of reach.
  await team.add("editor", gil.person);
  expect(await portrait()).toMatchObject({ content_md: "", version: 0 });
  // Switched on once more, so that the refusal below can't come from notes being off. The hint has
  // gone as well, and nothing is left to make a portrait from.
  await gil.setOn(true);
  expect((await gil.ask("POST", MEMORY.DISTILL(gil.agentId))).data).toMatchObject({ accepted: false });
});

it("goes with an agent that is deleted for good", async () => {
  const fay = await startPerson();
  const { organization_id, ask } = fay;
  const agent = (await ask<AgentRecord>("POST", AGENT.CREATE, { organization_id, name: "Ledger" })).data!;
  // Writing by tools is allowed for this agent alone; the person's first agent keeps its settings
  // and so refuses with 403 below.
  await ask("PUT", AGENT.UPDATE(agent.id), { agent_config: { memory: { tools: { write_enabled: true } } } });
  const session_id = await fay.begin();
  const write = (agentId: string, content: string) =>
    ask("POST", MEMORY.WRITE(agentId), { title: "Bank", content, session_id });
  expect((await write(fay.agentId, "It opens at nine.")).status).toBe(403);
  // Notes that an agent writes itself pass the same kind of check as those from a conversation: a
  // password is refused with a code and not silently left out.
  expect((await write(agent.id, "The password is hunter2.")).code).toBe("HOLDS_SECRET");
  // The title is put before the content with a colon, and both become one note.
  expect((await write(agent.id, "It opens at nine.")).data).toMatchObject({
    content: "Bank: It opens at nine.",
  });
  // Deleting takes two steps, and the second is the one for good. Afterwards the list answers 404
  // and not an empty page.
  await ask("DELETE", AGENT.DELETE(agent.id));
  await ask("DELETE", AGENT.PERMANENT_DELETE(agent.id));
  expect((await ask("GET", MEMORY.LIST(agent.id))).status).toBe(404);
});
