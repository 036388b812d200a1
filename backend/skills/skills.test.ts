/*
 * Drives the skills API over HTTP against one test backend that all the tests share. Each test
 * calls startTeam for a fresh organisation with an owner and an editor, so skills and settings of
 * one test don't show up in the next, except for public skills in the market. Requests are made as
 * a given person, and the checks mostly compare what two people get for the same thing. Two tests
 * also open the database files directly, to remove a stored file and to look for a key in plain
 * text.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { AGENT, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { FOR_PAGE_HEADER } from "#protocol/api/notice.ts";
import { ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import {
  type CarriedSkill,
  type EnableSkillAnswer,
  type SkillImportResult,
  type SkillPackage,
  type SkillRecord,
  SKILLS,
  type SkillVersion,
  type VisibleSkills,
} from "#protocol/api/skills.ts";
import { VAULT } from "#protocol/api/vault.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
// Vitest takes a function returned from this hook for a teardown, hence the void; closing is left
// to afterAll.
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * Extra lines land inside the front matter, before the closing dashes, so they count as fields and
 * not as text of the skill.
 */
const skillMd = (name: string, ...more: string[]) =>
  ["---", `name: ${name}`, "description: Reports", ...more, "---", "Do it."].join("\n");

/**
 * The team's owner is ann and ben an editor, which decides who may change things for everybody in
 * the tests below.
 */
async function startTeam() {
  const team = await backend.createTeam();
  const [ann, ben] = [team.owner, await team.add("editor")];
  const organization_id = team.id;
  const ask = <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
    backend.request<Data>(method, path, { token, ...(body && { body }) });
  // The extra fields are spread last, so a test can replace the slug, the name or the files, or
  // add a conflict policy. Without them each skill is called "report".
  const create = async (person: TestPerson, more: object = {}) => {
    const files = [{ path: "SKILL.md", content: skillMd("report") }];
    const body = { organization_id, slug: "report", name: "Report", files, ...more };
    return ask<{ skill: SkillRecord & { skill_id: string; skill_key: string } }>(
      person,
      "POST",
      SKILLS.CREATE,
      body,
    );
  };
  const see = async (person: TestPerson) =>
    (await ask<VisibleSkills>(person, "GET", SKILLS.VISIBLE(organization_id))).data!.skills;
  const agents = await ask<{ agents: AgentRecord[] }>(ann, "GET", ORGANIZATION_AGENT.LIST(organization_id));
  // A new team already has an agent, and the first in the list serves as the one that carries what
  // people switch on.
  const pellor = agents.data!.agents[0]!.id;
  // Skills of the platform are left out, so that the expected lists hold just what the test itself
  // has made.
  const carried = async (person: TestPerson, agentId = pellor) =>
    (await ask<{ skills: CarriedSkill[] }>(person, "GET", AGENT.SKILLS(agentId))).data!.skills.filter(
      ({ source }) => source !== "platform",
    );
  return { team, ann, ben, organization_id, ask, create, see, pellor, carried };
}

/**
 * Only builds the body. The label goes in as a "#" line, a comment in YAML, so that versions
 * differ in their bytes while their fields stay the same.
 */
const publish = (organization_id: string, version_label: string, more: object = {}) => ({
  organization_id,
  version_label,
  visibility: "organization",
  change_note: "",
  files: [{ path: "SKILL.md", content: skillMd("report", `# ${version_label}`) }],
  ...more,
});

it("shows a private skill to its maker alone, and a shared one to colleagues, who switch it on themselves", async () => {
  const { ann, ben, organization_id, ask, create, see, carried } = await startTeam();
  const { skill_id, skill_key } = (await create(ann)).data!.skill;
  expect(await see(ben)).toEqual([]);
  for (const path of [
    SKILLS.VERSIONS(skill_id),
    SKILLS.VERSION(skill_id, "1"),
    `${SKILLS.PACKAGE(skill_key)}?organization_id=${organization_id}`,
  ])
    expect((await ask(ben, "GET", path)).status).toBe(404);
  // Switching on by key is refused like reading: the answer is the same 404 as for a skill that
  // doesn't exist.
  expect((await ask(ben, "POST", SKILLS.ENABLE(skill_key), { organization_id })).status).toBe(404);

  // Creation has already made version 1, a private one, so this becomes version 2 and is the first
  // that ben may read.
  await ask(ann, "POST", SKILLS.PUBLISH(skill_id), publish(organization_id, "0.0.2"));
  expect(await see(ben)).toMatchObject([{ skill_key, enabled: false, latest_version_label: "0.0.2" }]);
  expect(await carried(ben)).toEqual([]);
  // Now that ben may read the skill, the refusal is a 403 and no longer a 404.
  expect((await ask(ben, "PATCH", SKILLS.SET_VISIBILITY(skill_id), { visibility: "public" })).status).toBe(
    403,
  );
  const on = await ask<EnableSkillAnswer>(ben, "POST", SKILLS.ENABLE(skill_key), { organization_id });
  expect(on.data).toMatchObject({ installed_version_seq: 2, skill: { enabled: true, acquired: true } });
  expect(await carried(ben)).toMatchObject([
    { skill_canonical_key: skill_key, enabled: true, version_seq: 2 },
  ]);
  // what was published for nobody stays so
  expect((await ask(ben, "GET", SKILLS.VERSION(skill_id, "1"))).status).toBe(404);

  // Version 3 becomes the latest, but ben stays on 2, because enabling has fixed the version that
  // he uses.
  await ask(ann, "POST", SKILLS.PUBLISH(skill_id), publish(organization_id, "0.1.0"));
  expect(await see(ben)).toMatchObject([{ installed_version_seq: 2, latest_version_seq: 3 }]);
  const upgrade = (more: object) => ask(ben, "POST", SKILLS.UPGRADE(skill_id), { organization_id, ...more });
  // A conflict changes nothing: the next call still finds version 2 to upgrade from, and only the
  // one after it has nothing left to do.
  expect((await upgrade({ is_changed: true })).data).toEqual({ status: "conflict" });
  expect((await upgrade({})).data).toEqual({ status: "upgraded", installed_version_seq: 3 });
  expect((await upgrade({})).data).toEqual({ status: "up_to_date" });

  // Hiding the skill takes it from ben's lists even though he has switched it on.
  await ask(ann, "PATCH", SKILLS.SET_VISIBILITY(skill_id), { visibility: "private" });
  expect([await see(ben), await carried(ben)]).toEqual([[], []]);
});

it("can be taken back by its maker at any time, and by whoever runs the organisation in which it was published", async () => {
  // The owner goes by boss here, and ann is an editor added for this test, since she is going to
  // be removed from the team.
  const { team, ann: boss, ben, organization_id, ask, create } = await startTeam();
  const ann = await team.add("editor");
  const make = async (slug: string, visibility: string) => {
    const { skill_id } = (await create(ann, { slug })).data!.skill;
    await ask(ann, "PATCH", SKILLS.SET_VISIBILITY(skill_id), { visibility });
    return skill_id;
  };
  // Despite its name it sets any visibility and returns the status; private is just the default.
  const hide = async (person: TestPerson, id: string, visibility = "private") =>
    (await ask(person, "PATCH", SKILLS.SET_VISIBILITY(id), { visibility })).status;
  const [one, other] = [await make("one", "organization"), await make("other", "organization")];
  const [everybodys, own] = [await make("everybodys", "public"), await make("own", "private")];

  await ask(boss, "DELETE", ORGANIZATION_MEMBER.REMOVE(organization_id, ann.id));
  // A colleague without the role gets 403. The boss may hide what was published but not make it
  // public, also 403, and the skill that was private all along doesn't exist for the boss, hence
  // 404.
  expect([await hide(ben, one), await hide(boss, one, "public"), await hide(boss, own)]).toEqual([
    403, 403, 404,
  ]);
  // ann is no longer a member, yet may still hide her public skill: ruledSkill looks for the
  // person's own skills before it asks for any role.
  expect([await hide(boss, one), await hide(ann, everybodys)]).toEqual([200, 200]);
  expect((await ask(boss, "DELETE", SKILLS.DELETE(other))).status).toBe(200);
});

it("finds a public skill by its own words, and not by the names of its fields", async () => {
  const { ann, ben, organization_id, ask, create } = await startTeam();
  const { skill_id } = (await create(ann, { slug: "tide-tables" })).data!.skill;
  const files = [
    { path: "SKILL.md", content: skillMd("tide-tables", "displayName: Ebb and flow", "tags: [sea]") },
  ];
  const version = publish(organization_id, "0.0.2", { visibility: "public", files });
  await ask(ann, "POST", SKILLS.PUBLISH(skill_id), version);
  // The market spans all the teams of the shared backend, and skillMd describes each skill as
  // "Reports". A skill that another test leaves public would therefore raise the count for
  // "reports" above 1.
  const found = async (q: string) =>
    (await ask<{ skills: SkillRecord[] }>(ben, "GET", SKILLS.MARKET({ q }))).data!.skills.length;
  // The words come from the slug, the display name, the description and the tags, in that order. "
  // ebb " is trimmed, and case is ignored on both sides.
  for (const words of ["tide", " ebb ", "reports", "SEA"])
    expect([words, await found(words)]).toEqual([words, 1]);
  // These are keys in the stored JSON. They would match if the search ran over the whole column
  // instead of the values taken out of it.
  for (const words of ["display_name", "description"])
    expect([words, await found(words)]).toEqual([words, 0]);
});

it("gives back each file of a version as it came, and to nobody who may not read it", async () => {
  const { ann, ben, organization_id, ask, create } = await startTeam();
  // The byte 255 never occurs in UTF-8, so the picture would come back changed if it were handled
  // as text anywhere on the way.
  const picture = Buffer.from([0, 255, 1]);
  const files = [
    { path: "SKILL.md", content: skillMd("报告") },
    { path: "a/logo.png", content: picture.toString("base64"), encoding: "base64" },
    { path: ".env", content: "KEY=secret" },
  ];
  const { skill_id, skill_key } = (await create(ann, { files })).data!.skill;
  const { data } = await ask<SkillPackage>(ann, "GET", SKILLS.VERSION(skill_id, "1"));
  // The .env file was sent but isn't kept, which also makes the picture the second file, as the
  // index 1 below expects.
  expect(data!.files.map(({ path }) => path)).toEqual(["SKILL.md", "a/logo.png"]);
  // Fetches directly, because the answer is raw bytes to be compared one by one.
  const fetchAs = ({ token }: TestPerson) =>
    fetch(`${backend.url}/api${data!.files[1]!.download_url}`, { headers: backend.headersOf(token) });
  expect(Buffer.from(await (await fetchAs(ann)).arrayBuffer())).toEqual(picture);
  expect((await fetchAs(ben)).status).toBe(404);

  const copy = { organization_id, source_skill_id: skill_id };
  // Copying needs the right to read: the same request fails while the skill is private and works
  // once it is shared.
  expect((await ask(ben, "POST", SKILLS.SAVE_AS_COPY, copy)).status).toBe(404);
  await ask(ann, "PATCH", SKILLS.SET_VISIBILITY(skill_id), { visibility: "organization" });
  const copied = await ask<{ skill: SkillRecord }>(ben, "POST", SKILLS.SAVE_AS_COPY, copy);
  // The copy belongs to ben and starts out private, although its source is shared. It keeps the
  // name given at creation, "Report", and not the one in SKILL.md.
  expect(copied.data!.skill).toMatchObject({
    visibility: "private",
    user_id: ben.id,
    display_name: "Report",
  });
  // a copy that lacks a file would look whole
  const database = new DatabaseSync(join(backend.dataDir, "backend/norvane.db"));
  // Removes the stored picture behind the backend's back, for the source skill only; the copy has
  // files under its own id.
  database.prepare("DELETE FROM files WHERE context_id = ? AND name LIKE '%logo.png'").run(skill_id!);
  database.close();
  expect((await ask(ben, "POST", SKILLS.SAVE_AS_COPY, copy)).status).toBe(404);
  await ask(ann, "DELETE", SKILLS.DELETE(skill_id));
  // With the source deleted, the copy still lists the picture with the same hash, so it doesn't
  // lean on the source's files.
  const ofCopy = await ask<SkillPackage>(ben, "GET", SKILLS.VERSION(copied.data!.skill.skill_id!, "1"));
  expect(ofCopy.data!.files[1]!.sha256).toBe(data!.files[1]!.sha256);
  expect((await ask(ann, "POST", SKILLS.ENABLE(skill_key), { organization_id })).status).toBe(404);
});

// Each case gives the words for the title, the files and the expected code. A SKILL.md inside a
// folder doesn't count as the skill's own, "a" and "A" are one file where case is ignored, and the
// long text is 1,048,577 bytes, one more than a megabyte of 1024 * 1024.
it.each([
  ["no SKILL.md", [{ path: "a/SKILL.md", content: "x" }], "NO_SKILL_MD"],
  [
    "a path that leads out",
    [
      { path: "SKILL.md", content: "x" },
      { path: "../x", content: "" },
    ],
    "UNSAFE_PATH",
  ],
  [
    "two names that some systems take for one",
    ["SKILL.md", "a", "A"].map((path) => ({ path, content: "" })),
    "UNSAFE_PATH",
  ],
  [
    "a text of more than a megabyte",
    [{ path: "SKILL.md", content: "x".repeat(1024 * 1024 + 1) }],
    "SKILL_TOO_LARGE",
  ],
])("refuses a skill with %s, and takes the others", async (_, files, code) => {
  const { ann, organization_id, ask, see } = await startTeam();
  const good = [{ path: "SKILL.md", content: skillMd("good") }];
  // The bad skill comes first, so the good one gets in only if a refusal doesn't end the whole
  // import.
  const skills = [
    { slug: "bad", name: "Bad", files },
    { slug: "good", name: "Good", files: good },
  ];
  const take = async () =>
    (await ask<{ results: SkillImportResult[] }>(ann, "POST", SKILLS.IMPORT, { organization_id, skills }))
      .data!.results;
  expect(await take()).toMatchObject([{ ok: false, code }, { ok: true }]);
  // Importing the same skill again is reported as already there and makes no "good-2"; the list
  // keeps its single skill.
  expect((await take())[1]).toMatchObject({ ok: true, already_exists: true });
  expect(await see(ann)).toHaveLength(1);
});

it("keeps names and versions apart", async () => {
  const { ann, organization_id, ask, create } = await startTeam();
  const { skill_id } = (await create(ann)).data!.skill;
  // The same slug is refused under the policy "reject", while the next call, without a policy, is
  // renamed. The count starts at 2, which gives "report-2".
  expect(await create(ann, { slug_conflict_policy: "reject" })).toMatchObject({
    status: 409,
    code: "SLUG_TAKEN",
  });
  expect((await create(ann)).data!.skill.slug).toBe("report-2");
  const again = (label: string, more?: object) =>
    ask(ann, "POST", SKILLS.PUBLISH(skill_id), publish(organization_id, label, more));
  // Creation has already used the label 0.0.1 for the first version.
  expect(await again("0.0.1")).toMatchObject({ status: 409, data: { latest_version: "0.0.1" } });
  // The label has to have three numbers, and "1.0" has two.
  expect(await again("1.0")).toMatchObject({ status: 400, code: "INVALID_VERSION" });
  // A draft gets by without a label and doesn't become the latest version, which stays 0.0.1.
  expect((await again("", { is_draft: true })).data).toMatchObject({
    skill: { latest_version_label: "0.0.1" },
  });
  const { data } = await ask<{ versions: SkillVersion[] }>(ann, "GET", SKILLS.VERSIONS(skill_id));
  // Newest first. That there are just two also shows that the refused labels have left no version
  // behind.
  expect(data!.versions.map(({ review_status }) => review_status)).toEqual(["draft", "published"]);
});

it("keeps the name and the category that its author gave a skill until its text says something new", async () => {
  const { ann, organization_id, ask, create } = await startTeam();
  const text = (...more: string[]) => [{ path: "SKILL.md", content: skillMd("skill", ...more) }];
  const files = text("category: writing");
  const { skill_id } = (await create(ann, { slug: "skill", name: "报价", files })).data!.skill;
  // Sets by hand a category other than the one in the text, to see which of them outlives the next
  // version.
  await ask(ann, "PATCH", SKILLS.UPDATE_CATEGORY(skill_id), { organization_id, category: "finance" });
  const next = async (label: string, files: object) => {
    const version = publish(organization_id, label, { files });
    const { data } = await ask<{ skill: SkillRecord }>(ann, "POST", SKILLS.PUBLISH(skill_id), version);
    return [data!.skill.display_name, data!.skill.category];
  };
  // The text has changed, but its category is still "writing" as before, so the name and category
  // chosen by hand stay.
  expect(await next("0.0.2", text("category: writing", "emoji: A"))).toEqual(["报价", "finance"]);
  // Here the category differs from that of the previous text and a displayName appears, so both
  // replace what was set by hand.
  expect(await next("0.0.3", text("category: research", "displayName: Offers"))).toEqual([
    "Offers",
    "research",
  ]);
});

it("gives a skill's keys to the host alone, and only those that it asks for", async () => {
  const { ann, ben, organization_id, ask, create } = await startTeam();
  const files = [{ path: "SKILL.md", content: skillMd("shop", "primaryEnv: SHOP_KEY") }];
  const { skill_key } = (await create(ann, { files })).data!.skill;
  const configure = (env: object) =>
    ask<{ config: { env: object } }>(ann, "PATCH", SKILLS.CONFIG_UPDATE(skill_key), { organization_id, env });
  // On Linux the dynamic loader loads the library named in LD_PRELOAD into a program as it starts,
  // so this name is refused whatever the skill asks for.
  expect((await configure({ LD_PRELOAD: "/tmp/x.so" })).status).toBe(400);
  const masked = (await configure({ SHOP_KEY: "sk-0123456789abcdef", OTHER: "x" })).data!.config.env;
  // A long value shows its last four characters, while a short one such as "x" shows none, as they
  // would give it away whole.
  expect(masked).toEqual({ SHOP_KEY: "••••cdef", OTHER: "••••" });
  // what comes back as it was shown hasn't changed
  await configure(masked);
  const path = `${SKILLS.VARIABLES(skill_key)}?organization_id=${organization_id}`;
  const read = (person: TestPerson, headers = {}) =>
    backend.request("GET", path, { token: person.token, headers });
  // Sending the mask back has kept the real key. OTHER is stored too but missing here, because the
  // skill doesn't ask for it.
  expect((await read(ann)).data).toEqual({ values: { SHOP_KEY: "sk-0123456789abcdef" } });
  // The same person with the same token is refused once the request is marked as made for a page.
  expect((await read(ann, { [FOR_PAGE_HEADER]: "1" })).status).toBe(403);
  // Values belong to a person and not to the skill, so ben, who has typed none, gets an empty set.
  expect((await read(ben)).data).toEqual({ values: {} });
  const kept = () => backend.request<unknown[]>("GET", VAULT.LIST, { token: ann.token });
  // Configuring twice has left one entry, as the second call reuses its id; deleting the skill
  // then removes it.
  expect((await kept()).data).toHaveLength(1);
  await ask(ann, "DELETE", SKILLS.DELETE(skill_key));
  expect((await kept()).data).toEqual([]);
  // SQLite may hold recent writes in the write-ahead log, so both files are searched. Deleted rows
  // can leave their bytes behind, so this also tells whether the key was ever written in plain
  // text.
  for (const file of ["norvane.db", "norvane.db-wal"])
    expect(readFileSync(join(backend.dataDir, "backend", file)).includes("0123456789abcdef")).toBe(false);
});

it("has who may change an agent decide for everybody, and others for themselves", async () => {
  const { ann, ben, organization_id, ask, create, pellor, carried } = await startTeam();
  const { data: ledger } = await ask<AgentRecord>(ann, "POST", AGENT.CREATE, {
    organization_id,
    name: "Ledger",
  });
  const { skill_id, skill_key } = (await create(ann)).data!.skill;
  await ask(ann, "PATCH", SKILLS.SET_VISIBILITY(skill_id), { visibility: "organization" });
  // A skill that ann has on is carried by the team's first agent without being attached, but not
  // by one that she has created.
  expect([await carried(ann), await carried(ann, ledger!.id)]).toMatchObject([
    [{ skill_canonical_key: skill_key }],
    [],
  ]);

  const forThemselves = { skill_canonical_key: skill_key, only_for_me: true };
  // Even the owner can attach for herself alone: with only_for_me, ben's list stays empty.
  await ask(ann, "POST", AGENT.ATTACH_SKILL(ledger!.id), forThemselves);
  expect([await carried(ann, ledger!.id), await carried(ben, ledger!.id)]).toMatchObject([
    [{ enabled: true }],
    [],
  ]);
  await ask(ann, "POST", AGENT.ATTACH_SKILL(ledger!.id), { skill_canonical_key: skill_key });
  // For ben the skill is on through the agent, while user_enabled shows that he hasn't switched it
  // on himself.
  expect(await carried(ben, ledger!.id)).toMatchObject([{ enabled: true, user_enabled: false }]);
  // An editor's detaching counts for himself only, so ann still has the skill on this agent.
  await ask(ben, "DELETE", AGENT.DETACH_SKILL(ledger!.id, skill_key));
  expect([await carried(ben, ledger!.id), await carried(ann, ledger!.id)]).toMatchObject([
    [],
    [{ enabled: true }],
  ]);
  await ask(ann, "PATCH", AGENT.UPDATE_SKILL(pellor, skill_key), { enabled: false });
  // The agent's state wins over the person's own: the skill is off here although ann still has it
  // on.
  expect(await carried(ann)).toMatchObject([{ enabled: false, user_enabled: true }]);

  const found = await ask<{ found: boolean }>(ann, "POST", SKILLS.DISABLE(skill_key), {
    organization_id,
    remove: false,
  });
  expect(found.data).toEqual({ found: true });
  // Switching it off for herself doesn't undo the attachment, so the agent that was given the
  // skill still carries it.
  expect(await carried(ann, ledger!.id)).toMatchObject([{ enabled: true, user_enabled: false }]);
});
