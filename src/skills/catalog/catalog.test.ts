/*
 * Pins down the rules of the skill catalog: who owns a skill and what may be done with it, how
 * searches rank, how the sources merge into one list, and how switches look before the server
 * answers. A few records, one for each origin, serve several tests, so a change to one of them can
 * shift results elsewhere. The functions get plain data and the user's id as arguments, so no test
 * needs a server or a store.
 */
import { expect, test } from "vitest";
import { builtInSkills } from "#machine/builtInSkills.ts";
import type { CarriedSkill, SkillRecord } from "#protocol/api/skills.ts";
import type { WorkspaceSkill } from "#protocol/host/skills.ts";
import { expertCatalog } from "../experts/catalog.ts";
import { NAMED_SKILLS } from "./localize.ts";
import { mergeSkillCatalog } from "./merge.ts";
import { getSkillOriginGroup, matchesSkillOriginFilter, type SkillOriginFilter } from "./origins.ts";
import { getSkillActionFlags, getSkillDetailKind, getSkillDisplayName } from "./records.ts";
import { searchSkills } from "./search.ts";
import { pendingKey, withPendingSwitches } from "./switches.ts";

const ME = "me";
const HERE = "org";
/**
 * The caller's fields come last and win: a colleague's skill only has to override user_id and
 * visibility.
 */
const user = (more: SkillRecord): SkillRecord => ({
  source: "user",
  visibility: "private",
  organization_id: HERE,
  user_id: ME,
  ...more,
});

const tables: SkillRecord = {
  skill_key: "platform:tables",
  slug: "tables",
  name: "tables",
  source: "platform",
};
const mine = user({ skill_key: "user:1/report", slug: "report", display_name: "Weekly report" });
const shared = user({
  skill_key: "user:2/style",
  slug: "style",
  visibility: "organization",
  user_id: "mira",
});
const ownShared = user({ skill_key: "user:3/offers", slug: "offers", visibility: "organization" });
/**
 * Both user and organisation differ from the defaults, so neither can make it count as one's own.
 */
const taken = user({
  skill_key: "user:4/poems",
  slug: "poems",
  visibility: "public",
  user_id: "stranger",
  organization_id: "elsewhere",
  distribution: "marketplace",
  acquired: true,
});
const found: SkillRecord = { skill_key: "workspace:w/deploy", slug: "deploy", source: "workspace" };

// The last column holds the offered actions in the order in which the flags object lists them, so
// reordering its properties breaks these rows. The plug-in's record has nothing but a key, from
// which its origin must be read.
test.each<[what: string, skill: SkillRecord, kind: string, group: string, offers: string]>([
  ["comes with Norvane", tables, "builtin", "builtin", ""],
  ["is one's own", mine, "my_skill", "mine", "ChangeCategory MakeTeamVisible Delete"],
  ["was shared by a colleague", shared, "organization_skill", "organization", "SaveAsCopy"],
  ["one has shared", ownShared, "organization_skill", "organization", "RemoveFromOrg"],
  ["a stranger has published", taken, "marketplace_installed", "public_market", "RemoveFromMine"],
  ["stands in a working folder", found, "device_local", "device", ""],
  ["a plug-in has brought", { skill_key: "device:x/y" }, "device_local", "device", "MakeTeamVisible"],
])("knows what can be done with a skill that %s", (_, skill, kind, group, offers) => {
  // Flags that are false drop out, and canShowDelete becomes Delete. A skill that offers nothing
  // gives an empty string.
  const flags = Object.entries(getSkillActionFlags(skill, ME)).filter(([, isOffered]) => isOffered);
  expect(flags.map(([name]) => name.replace("canShow", "")).join(" ")).toBe(offers);
  expect([getSkillDetailKind(skill, ME), getSkillOriginGroup(skill, ME)]).toEqual([kind, group]);
});

test("one alone shares with nobody", () => {
  // The same skill offers MakeTeamVisible in the table above; only the third argument differs.
  expect(getSkillActionFlags(mine, ME, true).canShowMakeTeamVisible).toBe(false);
});

test("each tab has its own skills", () => {
  const all = [tables, mine, shared, ownShared, taken, found];
  const slugsIn = (filter: SkillOriginFilter, organizationId = HERE) =>
    all
      .filter((skill) => matchesSkillOriginFilter(skill, filter, ME, organizationId))
      .map(({ slug }) => slug);
  // The skill of the working folder belongs to the device group, which has no tab of its own and
  // counts as the person's.
  expect(slugsIn("mine")).toEqual(["report", "deploy"]);
  // One's own shared skill is here and not under "mine", because visibility is looked at before
  // ownership.
  expect(slugsIn("organization")).toEqual(["style", "offers"]);
  // Both skills are still in the organization group, but their organization_id is "org".
  expect(slugsIn("organization", "another")).toEqual([]);
  expect(slugsIn("builtin")).toEqual(["tables"]);
  expect(slugsIn("public_market")).toEqual(["poems"]);
});

// Blank input and a lone slash keep the given order. A leading slash leaves descriptions out:
// "/REPORT" misses Notes, which "report" finds last. Inside a word, "ekly" is enough to match but
// "kl" is not, and for the same reason "re" does not find Weekly report.
test.each<[query: string, found: string[]]>([
  ["  ", ["alpha", "weekly-report", "notes", "report"]],
  ["/", ["alpha", "weekly-report", "notes", "report"]],
  ["/REPORT", ["report", "weekly-report"]],
  ["report", ["report", "weekly-report", "notes"]],
  ["re", ["report", "notes"]],
  ["week", ["weekly-report"]],
  ["ekly", ["weekly-report"]],
  ["kl", []],
])("%j finds the best ones first", (query, slugs) => {
  // The exact match stands last, so it can come first only through ranking.
  const skills: SkillRecord[] = [
    { slug: "alpha", name: "Alpha" },
    { slug: "weekly-report", name: "Weekly report" },
    { slug: "notes", name: "Notes", description: "Makes a report of notes" },
    { slug: "report", name: "Report" },
  ];
  expect(searchSkills(skills, query).map(({ slug }) => slug)).toEqual(slugs);
});

/**
 * On for both agent and person unless a test says otherwise, and without a content_hash.
 */
const carried = (skill_canonical_key: string, more: Partial<CarriedSkill> = {}): CarriedSkill => ({
  skill_canonical_key,
  name: "",
  description: "",
  slug: "",
  enabled: true,
  user_enabled: true,
  config_json: {},
  ...more,
});

test("the list has each skill once, with what the person and their agent have on", () => {
  // Tables comes from the device and from the server, but must appear once: the server's copies of
  // built-in skills are dropped. Slides is off through its gate, while tables has neither gate nor
  // enabled and is on because it is built in. Report has neither as well, but is not built in, so
  // it is off.
  const catalog = mergeSkillCatalog({
    device: [tables, { ...tables, skill_key: "platform:slides", slug: "slides" }],
    visible: {
      skills: [{ ...shared, enabled: false }, mine, tables],
      user_gates: { "platform:slides": false },
    },
    carried: [carried("platform:tables"), carried("user:1/report", { enabled: false })],
    userId: ME,
  });
  // Groups come in the order mine, organization, builtin. Report is installed though not
  // agent_enabled: being carried and being switched on are separate.
  expect(
    catalog.map(({ slug, enabled, installed, agent_enabled }) => [slug, enabled, installed, agent_enabled]),
  ).toEqual([
    ["report", false, true, false],
    ["style", false, false, false],
    ["slides", false, false, false],
    ["tables", true, true, true],
  ]);
});

// The folder's text has the hash "now". With "before" approved, the skill was on but is not the
// same, hence off and has_changed. In the last row it was not on for the person, so there is no
// change to report either.
test.each<[what: string, approved: Partial<CarriedSkill> | undefined, isOn: boolean, hasChanged: boolean]>([
  ["nobody has looked at is off", undefined, false, false],
  ["was switched on is on", { content_hash: "now" }, true, false],
  ["has changed since is off, and says so", { content_hash: "before" }, false, true],
  ["the person has switched off is off", { content_hash: "now", user_enabled: false }, false, false],
])("a skill of a working folder that %s", (_, approved, isOn, hasChanged) => {
  const entry: WorkspaceSkill = {
    key: "workspace:w/deploy",
    slug: "deploy",
    name: "deploy",
    display_name: "Deploy",
    description: "",
    doc_path: "skills/deploy/SKILL.md",
    rel_path: "skills/deploy",
    content_hash: "now",
    realpath: "skills/deploy",
  };
  // The gate is true in every row and yet the first one is off: for skills of a working folder
  // only the carried entry counts.
  const [skill] = mergeSkillCatalog({
    device: [],
    visible: { skills: [], user_gates: { [entry.key]: true } },
    carried: approved ? [carried(entry.key, approved)] : [],
    workspace: { spaceId: "w", spaceName: "Shop", skills: [entry] },
    userId: ME,
  });
  expect([skill!.enabled, skill!.agent_enabled, skill!.meta!["has_changed"]]).toEqual([
    isOn,
    isOn,
    hasChanged,
  ]);
});

// Giving a skill turns it on for the person, too. Taking it away clears agent_enabled but leaves
// enabled alone, as other agents may use it; only for a skill of the working folder do both go off
// together.
test.each<[what: string, skill: SkillRecord, pending: boolean, isOn: boolean]>([
  ["was off for the person altogether", { ...tables, enabled: false }, true, true],
  ["lies in the working folder", { ...found, enabled: false }, true, true],
  ["lies in the working folder, and goes", { ...found, enabled: true }, false, false],
  ["others still have", { ...tables, enabled: true }, false, true],
])(
  "what an agent is given shows before the server has answered: a skill that %s",
  (_, skill, pending, isOn) => {
    const [shown] = withPendingSwitches([skill], "ledger", { [pendingKey(skill, "ledger")]: pending });
    expect([shown!.enabled, shown!.agent_enabled]).toEqual([isOn, pending]);
  },
);

test("people find every skill that comes with Norvane in their own language", () => {
  // Built-in skills get their names from two places, the list of slugs and the expert catalog, and
  // together these must cover each key exactly once. A new built-in skill that is in neither, or a
  // name whose skill is gone, fails here. Both sides are sorted, so order does not matter.
  const named = [
    ...NAMED_SKILLS.map((slug) => `platform:${slug}`),
    ...expertCatalog().map(({ skillKey }) => skillKey),
  ];
  expect(named.sort()).toEqual(
    builtInSkills()
      .map(({ record }) => record.skill_key)
      .sort(),
  );
});

test("a skill without a name is called by its key", () => {
  // A display_name of blanks counts as none. The part after the slash, "weekly-report", is then
  // split at the hyphen and capitalised.
  expect(getSkillDisplayName({ skill_key: "user:1/weekly-report", display_name: " " })).toBe("Weekly Report");
});
