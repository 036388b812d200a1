/*
 * Builds the past of a session by hand, then times what a page asks of it: a preview, a rewind and
 * a fork. Files are written and kept twice, a history file ties both states to runs, and the
 * messages go in by requests. All three must agree on their ids: run 7 is "run 7" everywhere, and
 * its first message is "7.0". The fork has to come after the rewind, as its figure is for the
 * messages that are left.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { CHAT } from "#protocol/api/chat.ts";
import { createCheckpoints } from "../host/checkpoints/checkpoints.ts";
import { sessionFolder } from "../host/agents/sessionFolder.ts";
import { startWork } from "../tests/startWork.ts";

const RUNS = 200;
const FILES_A_RUN = 10;
const MESSAGES_A_RUN = 5;

/** A long conversation that has changed 2,000 files: what its dialog waits for, and going back half of it and all. */
export default async function measureRewind() {
  const { test, page, workingDir } = await startWork([]);
  try {
    const session = {
      userId: test.person.id,
      organizationId: test.organizationId,
      sessionId: test.sessionId,
    };
    const { contents } = createCheckpoints(
      join(test.dataDir, "data/checkpoints"),
      join(test.dataDir, "data"),
    );
    // 50 folders of 40 files each. The ten files of one run are neighbours in this list, so they
    // lie in ten different folders.
    const paths = Array.from({ length: RUNS * FILES_A_RUN }, (_, n) => `folder ${n % 50}/${n}.txt`);
    const write = (text: string) => {
      for (const path of paths) {
        // The second round finds the folders in place; `recursive` keeps that from being an error.
        mkdirSync(join(workingDir, path, ".."), { recursive: true });
        writeFileSync(join(workingDir, path), `${path}\n${text}\n`.repeat(50));
      }
    };
    write("before");
    // Has to be awaited before the next write, which overwrites the same files.
    const before = (await contents.keep(workingDir, [""])).files;
    write("after");
    const after = (await contents.keep(workingDir, [""])).files;
    const at = new Date().toISOString();
    // Run 0 gets files 0 to 9 and run 199 gets 1990 to 1999, so no file is changed by two runs.
    const steps = Array.from({ length: RUNS }, (_, run) => ({
      runId: `run ${run}`,
      messageId: `${run}.0`,
      folder: workingDir,
      at,
      changes: paths
        .slice(run * FILES_A_RUN, (run + 1) * FILES_A_RUN)
        .map((path) => ({ path, before: before.get(path), after: after.get(path) })),
    }));
    const folder = sessionFolder(join(test.dataDir, "accounts"), session);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "file-history.jsonl"), steps.map((step) => JSON.stringify(step)).join("\n"));
    // One request after the other, 1,000 in all. Each run has one message of the user and four of
    // the assistant.
    for (let run = 0; run < RUNS; run++)
      for (let n = 0; n < MESSAGES_A_RUN; n++) {
        const message = {
          role: n ? "assistant" : "user",
          created_at: at,
          content: "word ".repeat(1_000),
        } as const;
        const body = { ...message, id: `${run}.${n}`, agent_run_id: `run ${run}` };
        const endpoint = CHAT.PUT_MESSAGE(test.sessionId, body.id);
        await test.requests.call(test.person.id, endpoint, { method: "PUT", body });
      }

    const place = { sessionId: test.sessionId, organizationId: test.organizationId, keep: "before" as const };
    const look = async (run: number) => {
      const answer = await page.ask.previewRewind({ ...place, messageId: `${run}.0` });
      if (!answer.success) throw new Error(answer.error);
      return answer;
    };
    // Takes the revision from a fresh preview, so a timed rewind includes the time of that
    // preview.
    const rewind = async (run: number) => {
      const { revision } = await look(run);
      const rest = { messageId: `${run}.0`, revision, leave: [], filesToo: true, reason: "" };
      const answer = await page.ask.rewindSession({ ...place, ...rest });
      // A file left behind counts as a failure, as the figure would then stand for less work than
      // it says.
      if (!answer.success || answer.rewind.left.length > 0)
        throw new Error(JSON.stringify(answer).slice(0, 500));
      return answer.rewind;
    };
    // Not timed, so that what only a first call costs stays out of the figure.
    await look(0);
    const preview = await timed(() => look(0));
    // Goes back to before run 150: 50 runs with 500 files and 250 messages. Of the 1,000 messages
    // 750 remain for the fork.
    const quarter = await timed(() => rewind(RUNS - 50));
    const fork = await timed(() =>
      page.ask.forkLocalSession({ sessionId: test.sessionId, organizationId: test.organizationId }),
    );
    return {
      "rewind: what 200 runs with 2,000 files would lose": `${preview} ms`,
      "rewind: 500 files and 250 messages go back": `${quarter} ms`,
      "rewind: a fork of 750 messages": `${fork} ms`,
    };
  } finally {
    await test.close();
  }
}

async function timed(task: () => Promise<unknown>): Promise<number> {
  const begunAt = performance.now();
  await task();
  return Math.round(performance.now() - begunAt);
}
