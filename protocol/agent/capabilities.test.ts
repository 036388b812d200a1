/*
 * Pins down how reported names become capability ids: which characters survive, which ids count as
 * valid, and which entries of a device's list are kept, mended or dropped.
 */
import { expect, test } from "vitest";
import {
  buildCapabilityId,
  isValidCapabilityId,
  normalizeCapabilityName,
  normalizeRuntimeToolCapabilities,
} from "./capabilities.ts";

// The prefix goes only in lower case: in "Norvane:read" the colon merely turns into a hyphen.
test.each([
  ["  norvane:read  file! ", "read-file"],
  ["Norvane:read", "Norvane-read"],
  ["--/mail/send//-", "mail/send"],
  ["norvane:", ""],
])("the name %j becomes %j", (name, normalized) => expect(normalizeCapabilityName(name)).toBe(normalized));

test("an id names a known namespace and something in it", () => {
  expect(["mcp_tool:mail/send", "skill:a:b"].map(isValidCapabilityId)).toEqual([true, true]);
  // In turn: no colon, no namespace, no name, no colon again, and a namespace that isn't in the
  // contract.
  expect(["", ":a", "skill:", "skill", "tool:a"].some(isValidCapabilityId)).toBe(false);
  expect(() => buildCapabilityId("skill", " - ")).toThrow("capability name is required for namespace skill");
});

test("reads whatever a device reports, each tool once", () => {
  // The plain "read_file" comes first and wins, hence its record without `reason_codes`. An
  // unknown namespace falls back to `runtime_tool`, while entries without a usable name vanish.
  const reported = [
    "read_file",
    { name: "read_file" },
    { tool: "shell", reason_codes: ["device_busy", "made up", "ok"], metadata: [], observed_at: "now" },
    { id: "send", capability_id: "mcp_tool:mail/send", metadata: { a: 1 } },
    { name: "x", capability_id: "nothing:x" },
    { title: "nameless" },
    null,
    3,
  ];
  expect(normalizeRuntimeToolCapabilities(reported, "today")).toEqual([
    { capability_id: "runtime_tool:read_file", name: "read_file", observed_at: "today" },
    {
      capability_id: "runtime_tool:shell",
      name: "shell",
      observed_at: "now",
      reason_codes: ["device_busy", "ok"],
    },
    {
      capability_id: "mcp_tool:mail/send",
      name: "send",
      observed_at: "today",
      reason_codes: [],
      metadata: { a: 1 },
    },
    { capability_id: "runtime_tool:x", name: "x", observed_at: "today", reason_codes: [] },
  ]);
  expect(normalizeRuntimeToolCapabilities({ read_file: true })).toEqual([]);
});
