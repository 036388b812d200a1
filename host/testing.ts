import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startServices } from "./launcher/services.ts";
import { launchAddress } from "./server/guard.ts";

export interface TestInstance {
  /** An address that signs one more browser context in to the host; each works once. */
  newAddress(): string;
  /** Where the pages are then, without a trailing slash. */
  origin: string;
  dataDir: string;
  /** The backend's API, for tests that prepare data. */
  apiBaseUrl: string;
  /** Ends both programs and removes their data. */
  stop(): Promise<void>;
}

/** Starts a backend and a host of its own for browser tests, on free ports and with nothing stored. */
export async function startTestInstance({ pagesDir = "" } = {}): Promise<TestInstance> {
  const dataDir = await mkdtemp(join(tmpdir(), "norvane-test-"));
  const [port, backendPort] = await freePorts();
  const environment = {
    ...process.env,
    NORVANE_API_BASE_URL: "",
    NORVANE_DOCUMENTS_DIR: dataDir,
    NORVANE_PAGES_DIR: pagesDir,
  };
  const services = await startServices({ dataDir, port, backendPort, environment });
  return {
    newAddress: () => launchAddress(services.secret, services.port),
    origin: services.origin,
    dataDir,
    apiBaseUrl: `http://127.0.0.1:${backendPort}/api`,
    async stop() {
      await services.stop();
      await rm(dataDir, { recursive: true, force: true });
    },
  };
}

/** Held together until both are known, so that they differ. */
async function freePorts(): Promise<[number, number]> {
  const probes = await Promise.all([0, 1].map(openProbe));
  const [first, second] = probes.map((probe) => (probe.address() as AddressInfo).port);
  await Promise.all(probes.map((probe) => new Promise((resolve) => probe.close(resolve))));
  return [first ?? 0, second ?? 0];
}

function openProbe() {
  const probe = createServer();
  return new Promise<typeof probe>((resolve, reject) => {
    probe.once("error", reject);
    probe.listen(0, "127.0.0.1", () => resolve(probe));
  });
}
