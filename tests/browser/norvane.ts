import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test as base } from "@playwright/test";
import { startTestBackend, type TestBackend } from "../../backend/testing.ts";
import { readEnvironment } from "../../host/environment.ts";
import { startHost } from "../../host/host.ts";
import { launchAddress, newSecret } from "../../host/server/guard.ts";

const root = join(import.meta.dirname, "../..");

interface Norvane {
  backend: TestBackend;
  /** Opens the pages; each address works once. */
  address(): string;
  stopBackend(): Promise<void>;
}

/** Tests with a host and a backend of their own, as real as in daily use. */
export const test = base.extend<{ norvane: Norvane }>({
  norvane: async ({}, use) => {
    const backend = await startTestBackend();
    const dataDir = await mkdtemp(join(tmpdir(), "norvane-host-"));
    const secret = newSecret();
    const host = await startHost({
      port: 0,
      secret,
      dataDir,
      pagesDir: join(root, "dist"),
      environment: readEnvironment({ NORVANE_API_BASE_URL: `${backend.url}/api` }, root),
      localBackend: backend.url,
    });
    let stopping: Promise<void> | undefined;
    const stopBackend = () => (stopping ??= backend.close());
    await use({ backend, address: () => launchAddress(secret, host.port), stopBackend });
    await host.close();
    await stopBackend();
    await rm(dataDir, { recursive: true, force: true });
  },
});

export { expect } from "@playwright/test";
