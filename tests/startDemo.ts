import { execFileSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DEVICE } from "#protocol/api/device.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { startTestBackend } from "../backend/testing.ts";
import { writePrivately } from "../host/core/files.ts";
import { createIdentity } from "../host/desktop/identity.ts";
import { createGrants } from "../host/files/grants.ts";
import { huntBug, SHOP } from "./models/bugHunt.ts";
import { startScriptedServer } from "./models/scriptedServer.ts";
import { startNorvane } from "./startNorvane.ts";

export type Demo = Awaited<ReturnType<typeof startDemo>>;

/**
 * Norvane with somebody signed in, a small repository whose test fails, and a model that knows how to mend it: to
 * see, film and test a whole turn without a key or network.
 */
export async function startDemo({ pieceDelayMs = 0, port = 0 } = {}) {
  const backend = await startTestBackend();
  const models = await startScriptedServer({ script: huntBug, pieceDelayMs, pieceLength: 6 });
  const person = await backend.signUp();
  const { token } = person;
  const organization = await backend.request<OrganizationRecord>("GET", ORGANIZATION.DEFAULT, { token });
  const organizationId = organization.data!.id;
  const folder = makeShop();

  const ask = async <Data>(method: string, path: string, body: object): Promise<Data> => {
    const { data, message } = await backend.request<Data>(method, path, { token, body });
    if (data === undefined) throw new Error(`The demonstration can't be prepared: ${message}`);
    return data;
  };
  await ask("POST", LLM_ORGANIZATION.CREATE_PROVIDER(organizationId), {
    provider_name: "openai_compatible",
    provider_key: "scripted",
    display_name: "Scripted",
    base_url: models.url,
    discover_models: true,
  });

  const norvane = await startNorvane(backend, {
    port,
    async prepare(dataDir) {
      const host = join(dataDir, "host");
      const { access_token: accessToken, refresh_token: refreshToken, user } = person;
      await writePrivately(join(host, "credentials.json"), { accessToken, refreshToken, user });
      const grants = createGrants({ file: join(host, "folders.json"), agentFolders: host, ownData: dataDir });
      await grants.allowFolder({ accountId: person.id, organizationId }, folder);
      const device = await createIdentity(join(host, "installation.json"))();
      await ask("POST", DEVICE.REGISTER, {
        fingerprint: device.fingerprint,
        name: device.name,
        device_type: "desktop",
        os_info: { platform: device.platform, arch: device.arch },
        capabilities: [],
        app_version: "1.0.0",
      });
      await ask<WorkspaceRecord>("POST", WORKSPACE.CREATE, {
        organization_id: organizationId,
        name: "Shop",
        device_installation_id: device.fingerprint,
        working_dir: folder,
        working_dir_type: "code",
      });
    },
  });

  return {
    norvane,
    models,
    person,
    /** Of the repository. */
    folder,
    async close() {
      await norvane.close();
      await models.close();
      await backend.close();
      rmSync(join(folder, ".."), { recursive: true, force: true });
    },
  };
}

function makeShop(): string {
  const folder = join(realpathSync(mkdtempSync(join(tmpdir(), "norvane-demo-"))), "shop");
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Shop", "-c", "user.email=shop@example.com", ...args]);
  git("init", "--quiet", folder);
  for (const [name, content] of Object.entries(SHOP)) writeFileSync(join(folder, name), content);
  git("-C", folder, "add", ".");
  git("-C", folder, "commit", "--quiet", "--message", "Prices with a discount");
  return folder;
}
