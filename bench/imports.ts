/*
 * Writes 500 conversations into a temporary folder, lets the host import them as a job, and
 * measures how long that takes and how long it blocks the event loop. An environment variable
 * points to the folder, so it is set before the conversations are looked up and put back at the
 * end. While the job runs, this function takes naps of a millisecond; one that lasts much longer
 * shows that the host was busy.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createLog } from "../host/core/log.ts";
import { createArchives } from "../host/imports/archives.ts";
import { startJob } from "../host/imports/job.ts";
import { filesOf } from "../host/imports/programs.ts";

const CONVERSATIONS = 500;
const MESSAGES = 40;
/**
 * 32 characters 150 times are 4,800 a message. With 40 messages in each of 500 conversations that
 * is 96 MB, and the JSON around them brings it near 100.
 */
const WORDS = "It says what was done, and why. ".repeat(150);

/** 100 MB of conversations with another program come over, and how long the host was kept from anything else. */
export default async function measureImports() {
  const home = mkdtempSync(join(tmpdir(), "norvane-bench-imports-"));
  const before = process.env["CLAUDE_CONFIG_DIR"];
  process.env["CLAUDE_CONFIG_DIR"] = home;
  try {
    const folder = join(home, "projects", "-work");
    mkdirSync(folder, { recursive: true });
    // Even places are the user's and odd ones the assistant's, so the two take turns.
    const said = (place: number) => {
      const role = place % 2 ? "assistant" : "user";
      const message = { role, content: [{ type: "text", text: WORDS }] };
      return JSON.stringify({ type: role, cwd: "/work", timestamp: "2026-12-01T10:00:00.000Z", message });
    };
    const text = Array.from({ length: MESSAGES }, (_, place) => said(place)).join("\n");
    for (let place = 0; place < CONVERSATIONS; place++) writeFileSync(join(folder, `${place}.jsonl`), text);
    const found = await filesOf("claude_code");

    const begunAt = performance.now();
    // The status is changed in place while the job runs, which is why the loop below can go on
    // reading the same object.
    const { status } = startJob(
      {
        jobId: "bench",
        sources: [
          {
            source: "claude_code",
            sessionRefs: found.map(({ id }) => ({ sourceSessionId: id, workspaceId: "w" })),
          },
        ],
        options: { targetOrganizationId: "o" },
      },
      {
        archives: createArchives(join(home, "people")),
        place: { accountId: "a", organizationId: "o" },
        findChosen: async () => null,
        log: createLog(home),
      },
    );
    let longest = 0;
    while (status.state === "running") {
      const sleptAt = performance.now();
      await sleep(1);
      // The nap itself is included: a block of 30 ms shows as about 31.
      longest = Math.max(longest, performance.now() - sleptAt);
    }
    // An import that left conversations out would be faster, so its time is not reported.
    if (status.report.archived !== CONVERSATIONS) throw new Error(JSON.stringify(status).slice(0, 500));
    const seconds = ((performance.now() - begunAt) / 1_000).toFixed(1);
    return {
      "imports: 100 MB in 500 conversations": `${seconds} s, the host busy for ${Math.round(longest)} ms at most`,
    };
  } finally {
    // Assigning undefined would store the word "undefined" as the value, so a variable that was
    // not set is deleted.
    if (before === undefined) delete process.env["CLAUDE_CONFIG_DIR"];
    else process.env["CLAUDE_CONFIG_DIR"] = before;
    rmSync(home, { recursive: true, force: true });
  }
}
