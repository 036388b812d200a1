/*
 * Sets up a temporary project for tests, with real grants, watching and file systems joined as one
 * account's pages use them. `openProject` makes the folders and grants only `project`; each
 * `openPage` then adds a page whose events are collected in an array. Folders and pages are
 * cleaned up when the test finishes, so it must be called from within a running test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { FileSystemWatchEvent } from "#protocol/host/files.ts";
import { createFileSystem } from "./fileSystem.ts";
import { createGrants, type Owner } from "./grants.ts";
import { createWatching } from "./watching.ts";

export const ada: Owner = { accountId: "ada", organizationId: "team" };

/** A folder that its person has opened, beside one that they haven't, and pages that work in it. */
export async function openProject() {
  const place = realpathSync(mkdtempSync(join(tmpdir(), "norvane-files-")));
  onTestFinished(() => rmSync(place, { recursive: true, force: true }));
  const root = join(place, "project");
  for (const folder of ["project", "outside", "agents", "data"]) mkdirSync(join(place, folder));
  const grants = createGrants({
    file: join(place, "data", "folders.json"),
    agentFolders: join(place, "agents"),
    ownData: join(place, "data"),
  });
  await grants.allowFolder(ada, root);

  // Keyed by the page object itself: `watching` hands back the page it was given, and an event for
  // an unknown page is dropped.
  const listeners = new Map<object, (event: FileSystemWatchEvent) => void>();
  const watching = createWatching((page, event) => listeners.get(page)?.(event));
  return {
    root,
    grants,
    at: (...path: string[]) => join(root, ...path),
    outside: (...path: string[]) => join(place, "outside", ...path),
    /** Opens a page that keeps all that it was told. */
    openPage() {
      const gone = new AbortController();
      const page = { signal: gone.signal, unsentBytes: 0 };
      const events: FileSystemWatchEvent[] = [];
      listeners.set(page, (event) => events.push(event));
      // Aborting the signal is how a page closes; a test that never calls `close` still gets it at
      // its end.
      onTestFinished(() => gone.abort());
      const files = createFileSystem(grants, async () => ada, watching, page);
      return { files, events, close: () => gone.abort() };
    },
  };
}
