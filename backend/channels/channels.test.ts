/*
 * Runs a test backend against a Telegram server started here and checks, over the HTTP API, how an
 * account is connected, paired with people, listened to and ended. The team, its two editors and
 * one connected account are made once and shared, so the order of the tests matters: pairing lets
 * in Eve, whose question a later test puts, and the last test deletes the account. Answers leave
 * in the background, so the tests poll the server's list of sent texts instead of reading it
 * straight away.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import {
  CHANNEL,
  type ChannelAccount,
  type ChannelPairing,
  type ChannelRuntimeStatus,
} from "#protocol/api/channel.ts";
import { withQuery } from "#protocol/api/path.ts";
import { MINUTE } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { BOT_TOKEN, startTelegramStandIn, type TelegramStandIn } from "./standIn.ts";
import { CHANNEL_WORDS } from "./words.ts";

let telegram: TelegramStandIn;
let backend: TestBackend;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let ann: TestPerson;
let ben: TestPerson;
let place: { organization_id: string; agent_id: string; workspace_id: string };
let account: ChannelAccount;

const ask = <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token, body });
const texts = () => telegram.sent.map(({ text }) => text);
/**
 * Asked as Ben, who didn't connect the account: being a member is enough to see its state.
 * Undefined once the organisation has no account left.
 */
const runtime = async () => {
  const path = withQuery(CHANNEL.RUNTIME, { organization_id: team.id });
  return (await ask<{ items: ChannelRuntimeStatus[] }>(ben, "GET", path)).data!.items[0];
};

beforeAll(async () => {
  telegram = await startTelegramStandIn();
  backend = await startTestBackend(undefined, undefined, { telegram: telegram.address });
  team = await backend.createTeam();
  [ann, ben] = [await team.add("editor"), await team.add("editor")];
  const { data } = await ask<{ agents: { id: string }[] }>(ann, "GET", ORGANIZATION_AGENT.LIST(team.id));
  const workspace = await backend.createWorkspace(ann, team.id);
  place = { organization_id: team.id, agent_id: data!.agents[0]!.id, workspace_id: workspace.id };
  // The backend listens from here on, so the tests below can write to the account without further
  // steps.
  const created = await ask<ChannelAccount>(ann, "POST", CHANNEL.CREATE, {
    ...place,
    channel: "telegram",
    token: BOT_TOKEN,
  });
  account = created.data!;
});
afterAll(async () => {
  await backend.close();
  telegram.close();
});

it("connects an account once, with a workspace of one's own, and never tells its token", async () => {
  const create = async (person: TestPerson, more: object) =>
    (await ask(person, "POST", CHANNEL.CREATE, { ...place, channel: "telegram", token: BOT_TOKEN, ...more }))
      .code;
  // The token is right, but its account on the platform is already held, by Ann herself.
  expect(await create(ann, {})).toBe("CHANNEL_ALREADY_BOUND");
  expect(await create(ann, { channel: "slack" })).toBe("CHANNEL_UNAVAILABLE");
  expect(await create(ann, { token: `${BOT_TOKEN}/../x` })).toBe("CHANNEL_TOKEN_REFUSED");
  expect(await create(ann, { token: BOT_TOKEN.replace("1", "2") })).toBe("CHANNEL_TOKEN_REFUSED");
  // The workspace is Ann's. The place is checked before the platform is asked, so Ben doesn't
  // learn that the account is connected.
  expect(await create(ben, {})).toBe("NOT_FOUND");
  expect(account).toMatchObject({ name: "Pellor", handle: "pellor_bot", people: [] });
  expect(JSON.stringify(account)).not.toContain("ABCDEF");
  // Fresh rows may still stand in the write-ahead log alone, so both files are searched.
  for (const file of ["norvane.db", "norvane.db-wal"])
    expect(readFileSync(join(backend.dataDir, "backend", file)).includes(BOT_TOKEN)).toBe(false);
});

it("lets nobody in without a code, which counts once and not for long", async () => {
  const pair = async () => (await ask<ChannelPairing>(ann, "POST", CHANNEL.PAIR(account.id))).data!;
  expect((await ask(ben, "POST", CHANNEL.PAIR(account.id))).status).toBe(403);
  telegram.write("Send me the folder");
  await expect.poll(texts).toEqual([CHANNEL_WORDS.stranger.en]);

  const old = await pair();
  // Five minutes more than the 15 for which a code holds.
  backend.skip(20 * MINUTE);
  telegram.write(`/start ${old.code}`);
  await expect.poll(texts).toHaveLength(2);
  const { code, link } = await pair();
  expect(link).toBe(`https://t.me/pellor_bot?start=${code}`);
  telegram.write(`/start ${code}`);
  await expect.poll(texts).toHaveLength(3);
  // Eve has used this code up, so it no longer helps anybody else.
  telegram.write(`/start ${code}`, { id: 43, name: "Mallory" });
  await expect.poll(texts).toHaveLength(4);
  const { welcome, stranger } = CHANNEL_WORDS;
  // In order: no code, a code too old, a good one, and the same one again.
  expect(texts()).toEqual([stranger.en, stranger.en, welcome.en, stranger.en]);
  const path = withQuery(CHANNEL.ACCOUNTS, { organization_id: team.id });
  const { data } = await ask<{ items: ChannelAccount[] }>(ben, "GET", path);
  expect(data!.items[0]!.people).toMatchObject([{ id: "42", name: "Eve" }]);
});

it("says so when the agent's computer is away, and answers nothing in groups", async () => {
  telegram.sent.length = 0;
  // Written first, so an answer to it would stand before the other one and fail the comparison.
  telegram.write("Hello all", { chat: "group" });
  telegram.write("What do the offers cost?");
  await expect.poll(texts).toEqual([CHANNEL_WORDS.away.en]);
});

it("tells why no messages arrive, and begins anew when it is switched on again", async () => {
  const turn = (enabled: boolean) => ask(ann, "PATCH", CHANNEL.UPDATE(account.id), { enabled });
  for (const [error_code, last_error] of [
    [409, "used_elsewhere"],
    [401, "token_refused"],
  ] as const) {
    telegram.refuse({ ok: false, error_code });
    telegram.write("", { chat: "group" });
    await expect.poll(runtime).toMatchObject({ status: "failed", last_error });
    await turn(false);
    // Switching off drops the listener together with its last error.
    expect(await runtime()).toMatchObject({ status: "stopped", last_error: null });
    await turn(true);
    // An account counts as running only after a request for news has come back, so something is
    // written to it.
    telegram.write("", { chat: "group" });
    await expect.poll(runtime).toMatchObject({ status: "running" });
  }
  // people may end what speaks in the organisation's name, if they look after it
  expect((await ask(ben, "DELETE", CHANNEL.DELETE(account.id))).status).toBe(403);
  // The team's owner didn't connect the account either, but has the admin's right to end it.
  expect((await ask(team.owner, "DELETE", CHANNEL.DELETE(account.id))).status).toBe(200);
  expect(await runtime()).toBeUndefined();
});
