/*
 * Checks reading and editing of the block between two "---" lines at the top of a SKILL.md.
 * Reading has to cope with folded texts, nesting and both forms of lists; editing has to leave the
 * other lines as they are. Several tests feed an edited text back into the parser or into the same
 * edit, so that reading and writing stay in step and a second run changes nothing.
 */
import { expect, it } from "vitest";
import {
  applySkillDisplayName,
  ensureFrontmatterDescription,
  listInFrontmatter,
  normalizeSkillMd,
  parseSkillFrontmatter,
  removeFrontmatterVersion,
  setFrontmatterName,
} from "./frontmatter.ts";

const skill = (...lines: string[]) => ["---", ...lines, "---", "", "# Report", "", "Do it."].join("\n");

// The description under metadata must not replace the top one, while the display name and the
// lists are found deeper down.
it("reads what people write, also over several lines", () => {
  const text = skill(
    'name: "weekly-report"',
    "description: >",
    "  What was done:",
    "  each Friday.",
    "metadata:",
    "  description: nested",
    "  norvane:",
    "    displayName: Weekly",
    "    bins: [jq, 'curl']",
    "    env:",
    "      - SHOP_KEY",
  );
  expect(parseSkillFrontmatter(text)).toMatchObject({
    name: "weekly-report",
    displayName: "Weekly",
    description: "What was done: each Friday.",
    version: "",
    body: "# Report\n\nDo it.",
  });
  expect(listInFrontmatter(text, "bins")).toEqual(["jq", "curl"]);
  expect(listInFrontmatter(text, "env")).toEqual(["SHOP_KEY"]);
});

it.each([
  ["no frontmatter", "# Report", "# Report"],
  ["one that never closes", "---\nname: a\n", "---\nname: a"],
])("takes %s for words alone, and leaves it as it is", (_, text, body) => {
  // In the second case the body loses its last line break, but the edits must return the text with
  // it.
  expect(parseSkillFrontmatter(text)).toMatchObject({ name: "", displayName: "", body, rawFrontmatter: {} });
  for (const edit of [removeFrontmatterVersion, ensureFrontmatterDescription]) expect(edit(text)).toBe(text);
  expect(setFrontmatterName(text, "other")).toBe(text);
});

it("names a skill for people by what it has", () => {
  const nameOf = (...lines: string[]) => parseSkillFrontmatter(skill(...lines)).displayName;
  expect(nameOf("name: weekly-report")).toBe("Weekly Report");
  // the copy that colleagues got
  expect(nameOf("name: weekly-report-shared-026e3181")).toBe("Weekly Report");
  expect(nameOf("name: 周报")).toBe("周报");
  expect(nameOf("name: a", "display_name: Ann's")).toBe("Ann's");
});

it("takes out a skill's own version and no other one", () => {
  // The versions at the top and right below metadata go; the one below tool stays.
  const text = skill("version: 1.0.0", "metadata:", "  version: 2", "  tool:", "    version: 3", "x: y");
  expect(removeFrontmatterVersion(text)).toBe(skill("metadata:", "  tool:", "    version: 3", "x: y"));
});

it("changes nothing but the lines it is about", () => {
  // The indented line belongs to the value of name, so both are replaced by one. The blank start
  // and the odd spaces around MIT must survive.
  const text = `\n${skill("name: old", "  name: nested", "license:  MIT ")}`;
  expect(setFrontmatterName(text, "new-name")).toBe(
    text.replace("name: old\n  name: nested", "name: new-name"),
  );
  expect(setFrontmatterName(text, "New name")).toBe(text);
  expect(setFrontmatterName(skill("a: b"), "new")).toBe(skill("name: new", "a: b"));
  // An added line takes over the line endings of the text.
  const windows = skill("a: b").replaceAll("\n", "\r\n");
  expect(setFrontmatterName(windows, "new")).toBe(skill("name: new", "a: b").replaceAll("\n", "\r\n"));
});

it("gives a description only to a skill without one, and can read it again", () => {
  // The empty description below tool is not the skill's own and must not be filled.
  const said = skill("name: a", "description: Good", "tool:", "  description:");
  expect(ensureFrontmatterDescription(said)).toBe(said);
  const written = ensureFrontmatterDescription(skill("name: a", 'displayName: Ann "the" \\ one'));
  expect(parseSkillFrontmatter(written).description).toBe('Ann "the" \\ one');
  expect(ensureFrontmatterDescription(skill("description:", "name: a"))).toBe(
    skill('description: "A"', "name: a"),
  );
});

it.each(["报价", "AI Writer"])("a skill that says it is called %s keeps this name for people", (name) => {
  const stored = normalizeSkillMd(skill(`name: ${name}`), "ai-writer");
  expect(parseSkillFrontmatter(stored)).toMatchObject({ name: "ai-writer", displayName: name });
  expect(normalizeSkillMd(stored, "ai-writer")).toBe(stored);
});

it("is done soon with whatever a stranger wrote there", () => {
  // repeat drops the fraction of a count, so each text has about a million characters. Work that
  // grows with the square of that, some 10^12 steps, would not fit into the limit below.
  const many = (text: string) => text.repeat(1_000_000 / text.length);
  const startedAt = performance.now();
  for (const text of [
    skill(many("name: a\n")),
    skill("name: a", many("\n")),
    skill("name: a", many("x: >\n  y\n")),
    `# ${many(" ")}x`,
    many(" "),
    many("---\n"),
    `---\n${many("--- ")}`,
  ]) {
    normalizeSkillMd(text, "b");
    applySkillDisplayName(text, "New");
    listInFrontmatter(text, "bins");
  }
  expect(performance.now() - startedAt).toBeLessThan(5_000);
});

it("renames a skill with all that came from its old name, twice the same", () => {
  // The description equals the old display name, so it changes along with it; "For Ann" further
  // down is somebody's own wording and stays.
  const before = skill("name: report", "description: Report", "license: MIT");
  const renamed = applySkillDisplayName(before, "Sales: 2026");
  expect(renamed).toBe(
    skill(
      "name: sales-2026",
      'description: "Sales: 2026"',
      "license: MIT",
      "metadata:",
      "  norvane:",
      '    displayName: "Sales: 2026"',
    ).replace("# Report", "# Sales: 2026"),
  );
  expect(applySkillDisplayName(renamed, "Sales: 2026")).toBe(renamed);
  // 周报 yields no new value for name, so the old one stays. With metadata written on one line, the
  // display name goes to the top level instead of into it.
  const own = applySkillDisplayName(
    skill("name: report", "description: For Ann", "metadata: {a: 1}"),
    "周报",
  );
  expect(own).toBe(
    skill("name: report", "description: For Ann", "metadata: {a: 1}", "displayName: 周报").replace(
      "# Report",
      "# 周报",
    ),
  );
  // Without a block only the heading changes.
  expect(applySkillDisplayName("# Old\nWords", "New")).toBe("# New\nWords");
});
