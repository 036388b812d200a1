import { execFile } from "node:child_process";
import { readFileSync } from "node:fs";
import { promisify } from "node:util";
import { LLM, MARKETPLACE, SYSTEM, type DiscoveryPatternGroup } from "#protocol/api/system.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer } from "../core/http.ts";

const MIGRATIONS = [
  `CREATE TABLE discovery_patterns (
    app_id TEXT PRIMARY KEY,
    app_name TEXT NOT NULL,
    patterns TEXT NOT NULL
  ) STRICT;`,
];

/** What the backend says about itself, and what belongs to no account. */
export const system: BackendPart = ({ api, db, sessions }) => {
  db.migrate("system", MIGRATIONS);
  const release_version = readVersion();
  const sourceSha = readSourceSha();

  api.get(SYSTEM.HEALTH, async (c) =>
    answer<typeof SYSTEM.HEALTH>(c, { status: "ok", release_version, source_sha: await sourceSha }),
  );

  // the models answer from elsewhere: all there is to warm up here is the connection that asked
  api.post(LLM.WARMUP, (c) => {
    sessions.signedIn(c.req);
    return answer<typeof LLM.WARMUP>(c);
  });

  api.get(MARKETPLACE.DISCOVERY_PATTERNS, (c) => {
    const rows = db.all<{
      app_id: string;
      app_name: string;
      patterns: string;
    }>`SELECT * FROM discovery_patterns`;
    const patterns = rows.map(({ app_id, app_name, patterns }): DiscoveryPatternGroup => ({
      appId: app_id,
      appName: app_name,
      patterns: JSON.parse(patterns),
    }));
    return answer<typeof MARKETPLACE.DISCOVERY_PATTERNS>(c, { patterns });
  });
};

function readVersion(): string {
  return JSON.parse(readFileSync(new URL("../../package.json", import.meta.url), "utf8")).version;
}

/** The commit from which the program runs; empty where there is no checkout. */
async function readSourceSha(): Promise<string> {
  const git = promisify(execFile)("git", ["rev-parse", "--short=12", "HEAD"], { cwd: import.meta.dirname });
  return git.then(
    ({ stdout }) => stdout.trim(),
    () => "",
  );
}
