/*
 * Lays small changes over one carried skill and checks which state stateOfOffer gives it on a
 * made-up computer.
 */
import { expect, it } from "vitest";
import type { CarriedSkill } from "#protocol/api/skills.ts";
import { stateOfOffer } from "./offers.ts";

const computer = { system: "linux", hasProgram: (name: string) => name === "jq" };
/**
 * Offered as it stands, with both switches on and nothing required, so a row's outcome comes from
 * what it changes.
 */
const carried: CarriedSkill = {
  skill_canonical_key: "user:1/report",
  slug: "report",
  name: "Report",
  description: "",
  enabled: true,
  user_enabled: true,
  config_json: {},
};
/**
 * The "workspace:" key is what makes the hashes count; rows that keep the "user:" key pass none.
 */
const local = { skill_canonical_key: "workspace:1/report", content_hash: "a" };
/**
 * stateOfOffer sees only names in env_names, so a key counts as given once its name is there.
 */
const needsKey = { requires: { env: ["SHOP_KEY"] } };

it.each<[string, Partial<CarriedSkill>, string | undefined, string]>([
  ["is on", {}, undefined, "offered"],
  ["is off for the agent", { enabled: false }, undefined, "off"],
  ["is off for the person", { user_enabled: false }, undefined, "off"],
  ["needs another system", { os_filter: ["macos"] }, undefined, "not_ready"],
  ["needs a program that is here", { requires: { bins: ["jq"] }, install: ["x"] }, undefined, "offered"],
  ["needs one that isn't", { requires: { bins: ["ffmpeg"] }, install: ["x"] }, undefined, "not_ready"],
  ["lacks its key", needsKey, undefined, "not_ready"],
  ["has its key", { ...needsKey, env_names: ["SHOP_KEY"] }, undefined, "offered"],
  ["lies in the working folder as it was switched on", local, "a", "offered"],
  ["has changed there", local, "b", "changed"],
  ["was never looked at there", { ...local, content_hash: null }, "b", "changed"],
])("a skill that %s", (_, more, hash, state) =>
  expect(stateOfOffer({ ...carried, ...more }, computer, hash)).toBe(state),
);
