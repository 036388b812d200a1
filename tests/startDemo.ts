import { execFileSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type AccountUser, AUTH } from "#protocol/api/auth.ts";
import { DEVICE } from "#protocol/api/device.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { OptionalSettings } from "#protocol/settings.ts";
import type { BackendOptions } from "../backend/server.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../backend/testing.ts";
import { writePrivately } from "../host/core/files.ts";
import { createIdentity } from "../host/desktop/identity.ts";
import { createGrants } from "../host/files/grants.ts";
import { huntBug, SHOP } from "./models/bugHunt.ts";
import { startScriptedServer } from "./models/scriptedServer.ts";
import { startNorvane } from "./startNorvane.ts";

export type Demo = Awaited<ReturnType<typeof startDemo>>;

/**
 * Norvane with somebody signed in, a small repository whose test fails, and a model that knows how to mend it: for
 * tests of whole turns without a key or network.
 */
export async function startDemo({
  fill,
  browser,
  settings,
  ...more
}: Pick<BackendOptions, "catalogs" | "telegram" | "supportPicture"> & {
  fill?: (dataDir: string) => void;
  /** The program that draws decks and prints. */
  browser?: string;
  settings?: OptionalSettings;
} = {}) {
  const backend = await startTestBackend(fill, browser, more);
  const models = await startScriptedServer({ script: huntBug });
  let prepared: Awaited<ReturnType<typeof prepareDemo>> | undefined;
  const prepare = async (dataDir: string) => {
    prepared = await prepareDemo(backend, models.url, dataDir);
  };
  const norvane = await startNorvane(backend, prepare, settings);
  return {
    norvane,
    models,
    ...prepared!,
    async close() {
      await norvane.close();
      await models.close();
      await backend.close();
      rmSync(dirname(prepared!.folder), { recursive: true, force: true });
    },
  };
}

/**
 * Fills a backend, and the data folder of a host that hasn't started yet. With colleagues, all is in their team, where
 * each connects a model of their own.
 */
export async function prepareDemo(
  backend: TestBackend,
  modelsUrl: string,
  dataDir: string,
  team?: { id: string; owner: TestPerson; nickname?: string },
) {
  const person = team?.owner ?? (await backend.signUp());
  const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
    const answer = await backend.request<Data>(method, path, { token: person.token, body });
    if (!answer.success) throw new Error(`The demonstration can't be prepared: ${answer.message}`);
    return answer.data as Data;
  };
  const user = await ask<AccountUser>("PATCH", AUTH.UPDATE_PROFILE, {
    nickname: team?.nickname ?? "Ada",
  });
  const { id: organizationId } = team ?? (await ask<OrganizationRecord>("GET", ORGANIZATION.DEFAULT));
  await ask("POST", LLM_ORGANIZATION.CREATE_PROVIDER(organizationId), {
    provider_name: "openai_compatible",
    provider_key: `scripted-${person.phone}`,
    display_name: "Demo",
    base_url: modelsUrl,
    discover_models: true,
  });

  const folder = makeShop();
  const host = join(dataDir, "host");
  const { access_token: accessToken, refresh_token: refreshToken } = person;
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
  const workspace = await ask<WorkspaceRecord>("POST", WORKSPACE.CREATE, {
    organization_id: organizationId,
    name: "Shop",
    device_installation_id: device.fingerprint,
    working_dir: folder,
    working_dir_type: "code",
  });
  return { person, workspace, folder };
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
