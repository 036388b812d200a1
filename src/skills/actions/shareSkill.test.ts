/*
 * Runs shareSkillToOrganization against a small server kept in memory and checks what it leaves
 * there. The functions that share() passes in read and change `stored`, note creations, publishes
 * and deletions in `requests`, and fail as `answers` says. A test sets `answers` before it calls
 * share(), then compares the result, the order of requests and the skills left over.
 */
import { beforeEach, expect, test } from "vitest";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { snapshotSlugOf } from "../catalog/snapshots.ts";
import { type ShareRequest, shareSkillToOrganization } from "./shareSkill.ts";

const ME = "me";
const skill: SkillRecord = {
  skill_id: "s1",
  skill_key: "user:1/report",
  slug: "report",
  display_name: "Report",
  source: "user",
  user_id: ME,
  visibility: "private",
};

/** The skills that the server has, and how it answers next: "lost" does the work all the same. */
let stored: SkillRecord[];
/**
 * Left out, a request succeeds. Deleting can be refused but not lost.
 */
let answers: { create?: "lost" | "refused"; publish?: "lost" | "refused"; delete?: "refused" };
let requests: string[];

// Sharing twice within a test must find the first copy, so `stored` is emptied between tests and
// not between calls.
beforeEach(() => {
  [stored, answers, requests] = [[], {}, []];
});

/**
 * "refused" throws before the work is done, with status 403; "lost" throws after it, with status
 * 0. The code under test can tell the two apart by the status alone.
 */
const answer = <Result>(how: "lost" | "refused" | undefined, work: () => Result): Result => {
  if (how === "refused") throw Object.assign(new Error("refused"), { status: 403 });
  const result = work();
  if (how === "lost") throw Object.assign(new Error("lost"), { status: 0 });
  return result;
};

const share = (more: Partial<ShareRequest> = {}) =>
  shareSkillToOrganization({
    skill,
    organizationId: "org",
    currentUserId: ME,
    organizationSkills: [...stored],
    // organizationSkills is copied when share() starts, so a skill created during the call can be
    // found through reloadSkills but not in that list.
    reloadSkills: async () => stored,
    collectFiles: async () => ({
      files: [{ path: "SKILL.md", content: "---\nname: report\n---\n" }],
      skipped: [{ path: "film.mp4", reason: "too-large" }],
      totalBytes: 20,
    }),
    async createSkill({ slug }) {
      requests.push("create");
      return answer(answers.create, () => {
        // With nothing stored the first copy gets "s2", which keeps it apart from the original
        // "s1".
        const created: SkillRecord = { ...skill, skill_id: `s${stored.length + 2}`, slug };
        stored.push(created);
        return created;
      });
    },
    async publishSkill(id, { version_label, visibility }) {
      requests.push(`publish ${version_label}`);
      return answer(answers.publish, () => {
        const index = stored.findIndex(({ skill_id }) => skill_id === id);
        return (stored[index] = { ...stored[index], visibility, latest_version_label: version_label });
      });
    },
    async deleteSkill(id) {
      requests.push("delete");
      answer(answers.delete, () => (stored = stored.filter(({ skill_id }) => skill_id !== id)));
    },
    ...more,
  });

/**
 * The one skipped file is film.mp4 from collectFiles.
 */
const shared = { skill: { visibility: "organization", slug: snapshotSlugOf(skill) }, skippedFileCount: 1 };

test("colleagues get a copy, and each time that it is shared again a new version of it", async () => {
  expect(await share()).toMatchObject(shared);
  expect(await share()).toMatchObject(shared);
  expect(requests).toEqual(["create", "publish 0.0.1", "publish 0.0.2"]);
  expect(stored).toHaveLength(1);
});

test.each([
  ["that it was made", { create: "lost" }],
  ["that it was published", { publish: "lost" }],
] as const)("an answer that gets lost on its way, %s, is looked up", async (_, how) => {
  answers = how;
  expect(await share()).toMatchObject(shared);
  expect(requests).toEqual(["create", "publish 0.0.1"]);
});

test("what was refused leaves nothing half made, and takes nothing from colleagues", async () => {
  answers = { publish: "refused" };
  await expect(share()).rejects.toThrow("refused");
  expect(stored).toEqual([]);

  // Now a copy is already shared when publishing is refused, so it has to stay, unlike the fresh
  // one above.
  answers = {};
  await share();
  answers = { publish: "refused" };
  await expect(share()).rejects.toThrow("refused");
  expect(stored).toHaveLength(1);
});

test("whoever has to clean up by hand is told so", async () => {
  answers = { publish: "refused", delete: "refused" };
  await expect(share()).rejects.toThrow(/请手动删除「Report」/);
});

test("a folder without a SKILL.md makes no request", async () => {
  const collectFiles = async () => ({ files: [], skipped: [], totalBytes: 0 });
  await expect(share({ collectFiles })).rejects.toThrow("SKILL.md");
  expect(requests).toEqual([]);
});
