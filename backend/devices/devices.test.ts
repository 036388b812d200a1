/*
 * Drives the device, sign-in and workspace routes over HTTP against one test backend that all
 * tests share. Each test signs up people of its own, so the same fingerprints and folders can come
 * up again without clashing. Time is moved by hand with backend.skip, which lets heartbeats and
 * install tokens run out without waiting; the clock stays moved for the tests that follow. The
 * later groups build on registered devices: first sessions that end, then workspaces bound to a
 * device and a folder.
 */
import { afterAll, beforeAll, describe, expect, it, test } from "vitest";
import { AUTH, type AccountUser, type LoginResult } from "#protocol/api/auth.ts";
import {
  DEVICE,
  DEVICE_CONTROL_LIST,
  DEVICE_EVENT,
  type AccountDeviceRecord,
  type DeviceList,
  type DeviceRecord,
  type InstallToken,
  type RegisteredDevice,
} from "#protocol/api/device.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { HOUR, SECOND } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * Sends a request with this person's token. Refusals come back as a status and a code instead of
 * being thrown, so tests can compare them.
 */
const as = <Data = unknown>(person: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token: person.token, body });

/**
 * What a device says of itself when it registers. Tests spread it and change the fingerprint where
 * one person needs a second device.
 */
const laptop = {
  fingerprint: "laptop",
  name: "Laptop",
  device_type: "desktop",
  os_info: { platform: "darwin", arch: "arm64" },
  capabilities: ["shell"],
  app_version: "1.0.0",
};

const register = async (person: TestPerson, more: object = {}) =>
  (await as<DeviceRecord>(person, "POST", DEVICE.REGISTER, { ...laptop, ...more })).data!;
const statusOf = async (person: TestPerson) =>
  (await as<DeviceList>(person, "GET", DEVICE.LIST)).data?.devices.map(({ status }) => status);
const defaultOrganization = async (person: TestPerson) =>
  (await as<OrganizationRecord>(person, "GET", ORGANIZATION.DEFAULT)).data!.id;

describe("devices", () => {
  it("are online while their heart beats, and their people hear of every change", async () => {
    const ada = await backend.signUp();
    const heard = new Array<unknown>();
    const stop = backend.events.subscribe(({ type, audience, payload }) => {
      // Other tests' people share this event stream, so only what is addressed to this user
      // counts.
      if (type === DEVICE_EVENT.DEVICE_STATUS && "userId" in audience && audience.userId === ada.id)
        heard.push(payload.status);
    });
    await register(ada);
    const beat = () => as(ada, "POST", DEVICE.HEARTBEAT, { fingerprint: "laptop" });
    backend.skip(80 * SECOND);
    await beat();
    backend.skip(80 * SECOND);
    // 160 seconds have passed since registering, but only 80 since the last beat. The next 20 make
    // it 100, which is too long, so the limit lies somewhere between.
    expect(await statusOf(ada)).toEqual(["online"]);
    backend.skip(20 * SECOND);
    expect(await statusOf(ada)).toEqual(["offline"]);
    await beat();
    // a page that is going away: no headers, the token in the body
    await fetch(`${backend.url}/api${DEVICE.OFFLINE}`, {
      method: "POST",
      body: JSON.stringify({ fingerprint: "laptop", _token: ada.token }),
    });
    await beat();
    await as(ada, "POST", AUTH.LOGOUT);
    stop();
    // In order: registering, the missed beats, a beat, the page going away, a beat, logging out.
    // The beats that found the device online already added nothing.
    expect(heard).toEqual(["online", "offline", "online", "offline", "online", "offline"]);
  });

  it("keep their id and the name they were given when they register again", async () => {
    const ada = await backend.signUp();
    const { id } = await register(ada);
    await as(ada, "PATCH", DEVICE.UPDATE(id), { name: "Studio" });
    // The second registration still says "Laptop", yet the name given by hand wins, while the new
    // app version is taken over.
    expect(await register(ada, { app_version: "1.1.0" })).toMatchObject({ id, name: "Studio" });
    const { data } = await as<{ items: AccountDeviceRecord[] }>(ada, "GET", DEVICE_CONTROL_LIST);
    // The same device in this list's own terms: "desktop" becomes "electron" and "darwin" becomes
    // "macOS".
    expect(data?.items).toMatchObject([
      { device_id: id, kind: "electron", os: "macOS", app_version: "1.1.0", roles: ["executor"] },
    ]);

    const eve = await backend.signUp();
    expect((await as(eve, "PATCH", DEVICE.UPDATE(id), { name: "Mine" })).status).toBe(404);
    // A fingerprint stands for a device only within one account: the same one gives eve a device
    // of her own.
    expect((await register(eve)).id).not.toBe(id);
  });

  it("sign in once with an install token", async () => {
    const ada = await backend.signUp();
    const request = {
      organization_id: await defaultOrganization(ada),
      device_name: "Server",
      expires_minutes: 60,
    };
    const newToken = async () =>
      (await as<InstallToken>(ada, "POST", DEVICE.INSTALL_TOKEN, request)).data!.token;
    // No access token goes along; the install token alone says whose device this is.
    const install = (install_token: string) =>
      backend.request<RegisteredDevice>("POST", DEVICE.REGISTER, {
        body: { ...laptop, fingerprint: "server", device_type: "daemon", install_token },
      });
    // Both are made before the clock moves. The first fails on its second use though its time
    // isn't up; the second was never used, but its 60 minutes are over after the skipped hour.
    const [used, late] = [await newToken(), await newToken()];
    const { data: device } = await install(used);
    expect(device?.name).toBe("Server");
    const profile = await backend.request<AccountUser>("GET", AUTH.PROFILE, {
      token: device?.session?.access_token,
    });
    expect(profile.data?.id).toBe(ada.id);
    expect((await install(used)).code).toBe("INSTALL_TOKEN_INVALID");
    backend.skip(HOUR);
    expect((await install(late)).code).toBe("INSTALL_TOKEN_INVALID");
  });
});

describe("whoever is put out", () => {
  it("stays out with the tokens that a device still has", async () => {
    const ada = await backend.signUp();
    // A second login gives the device a session apart from the one that deletes it. Otherwise the
    // last check, that ada's own session goes on, would prove nothing.
    const elsewhere = await signInAgain(ada);
    const { id } = await register(elsewhere);
    await as(ada, "DELETE", DEVICE.DELETE(id));
    const body = { refresh_token: elsewhere.refresh_token };
    expect((await backend.request("POST", AUTH.REFRESH, { body })).code).toBe("SESSION_REVOKED");
    expect((await as(ada, "GET", AUTH.PROFILE)).status).toBe(200);
  });

  // The token is neither used nor out of time here, so only the password reset can have made it
  // invalid.
  it("finds no install token that opens an account whose password was reset", async () => {
    const ada = await backend.signUp();
    const { data } = await as<InstallToken>(ada, "POST", DEVICE.INSTALL_TOKEN, {
      organization_id: await defaultOrganization(ada),
      device_name: "Server",
      expires_minutes: 60,
    });
    const username = ada.phone;
    const verification_code = await backend.codeAfter(
      backend.request("POST", AUTH.FORGOT_PASSWORD, { body: { username } }),
    );
    const reset = { username, verification_code, new_password: "Another-horse-2" };
    expect((await backend.request("POST", AUTH.RESET_PASSWORD, { body: reset })).status).toBe(200);
    const body = { ...laptop, install_token: data!.token };
    expect((await backend.request("POST", DEVICE.REGISTER, { body })).code).toBe("INSTALL_TOKEN_INVALID");
  });

  async function signInAgain(person: TestPerson): Promise<TestPerson> {
    const body = { username: person.phone, password: person.password, remember_me: true };
    const { data } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body });
    // The login's tokens replace the person's old ones, and `token` is set as well because that is
    // what `as` sends.
    return { ...person, ...data!, token: data!.access_token };
  }
});

describe("home workspaces", () => {
  it("exist once for each person, organization and device", async () => {
    const ada = await backend.signUp();
    const device = await register(ada);
    const ensure = async (device_id: string) =>
      as<WorkspaceRecord>(ada, "POST", WORKSPACE.ENSURE_HOME, {
        organization_id: await defaultOrganization(ada),
        name: "Home",
        device_id,
        working_dir: "/home/ada/Norvane",
        working_dir_type: "mixed",
      });
    // Both requests are under way at once, so looking for a home and then making one in separate
    // steps could leave two. The equal answers show that there is one.
    const [first, second] = await Promise.all([ensure(device.id), ensure(device.id)]);
    expect(first.data).toMatchObject({ is_home: true, is_default: true, device_id: device.id });
    expect(second.data).toEqual(first.data);
    const eve = await backend.signUp();
    // `ensure` asks as ada whoever owns the device, so eve's is not found.
    expect((await ensure((await register(eve)).id)).code).toBe("DEVICE_NOT_FOUND");
  });

  it("come with a new organization, and move to another device only as expected", async () => {
    const ada = await backend.signUp();
    const device = await register(ada);
    const spare = await register(ada, { fingerprint: "spare" });
    const { data: team } = await as<OrganizationRecord>(ada, "POST", ORGANIZATION.CREATE, {
      name: "Team",
      default_agent_device_fingerprint: "laptop",
      default_agent_working_dir: "/home/ada/Team",
      default_agent_working_dir_type: "mixed",
    });
    const list = `${WORKSPACE.LIST}?organization_id=${team!.id}`;
    const workspaces = async () =>
      (await as<{ workspaces: WorkspaceRecord[] }>(ada, "GET", list)).data!.workspaces;
    const [home] = await workspaces();
    expect(home).toMatchObject({ working_dir: "/home/ada/Team", device_id: device.id });
    // Gives the spare device a home in a folder of the same path, so that the move below meets
    // both a taken folder and a second home.
    await as(ada, "POST", WORKSPACE.ENSURE_HOME, {
      organization_id: team!.id,
      name: "Spare home",
      device_id: spare.id,
      working_dir: "/home/ada/Team",
      working_dir_type: "mixed",
    });

    const bind = (more: object) =>
      as(ada, "PATCH", DEVICE.BIND_SPACE(home!.id), { device_id: spare.id, ...more });
    // Three refusals while the laptop is online: a version that isn't the current one, a device
    // the workspace isn't on, and a recovery from a device that is still there.
    expect((await bind({ expected_version: 7 })).status).toBe(409);
    expect((await bind({ expected_device_id: spare.id })).status).toBe(409);
    expect((await bind({ recover_offline_binding: true })).code).toBe("DEVICE_ONLINE");
    await as(ada, "POST", DEVICE.OFFLINE, { fingerprint: "laptop" });
    // The version was read before the refused attempts and is still accepted below, so those
    // didn't raise it.
    const recovery = { recover_offline_binding: true, expected_version: home!.config_version };
    // two computers of one person have folders of the same names
    expect((await bind(recovery)).code).toBe("WORKING_DIR_CONFLICT");
    const moved = await bind({ ...recovery, working_dir: "/home/ada/Old", working_dir_type: "mixed" });
    expect(moved.data).toEqual({ space_id: home!.id, device_id: spare.id, version: 2 });
    // nobody has two homes on one device
    expect((await workspaces()).map((one) => [one.name, one.is_home, one.working_dir])).toEqual([
      [home!.name, false, "/home/ada/Old"],
      ["Spare home", true, "/home/ada/Team"],
    ]);
    // back on the laptop, it finds its files
    const [left] = await workspaces();
    // The folder is kept under the id of the device that was left, here the laptop.
    expect(left!.left_folders).toEqual({ [device.id]: { path: "/home/ada/Team", type: "mixed" } });
  });
});

test("a workspace is made on any of the user's devices, each folder backing one", async () => {
  const ada = await backend.signUp();
  await register(ada);
  const server = await register(ada, { fingerprint: "server" });
  const create = async (more: object) =>
    as<WorkspaceRecord>(ada, "POST", WORKSPACE.CREATE, {
      organization_id: await defaultOrganization(ada),
      name: "Site",
      device_installation_id: "server",
      working_dir: "/srv/site",
      working_dir_type: "mixed",
      ...more,
    });
  expect((await create({})).data).toMatchObject({ device_id: server.id, is_home: false, name: "Site" });
  // The slash at the end makes no new folder, so this clashes with the workspace just made. The
  // same path on the laptop is free, since folders count for each device.
  expect((await create({ working_dir: "/srv/site/" })).code).toBe("WORKING_DIR_CONFLICT");
  expect((await create({ device_installation_id: "laptop" })).status).toBe(200);

  await register(await backend.signUp(), { fingerprint: "eve's" });
  // The fingerprint exists, but is looked for among ada's own devices only.
  expect((await create({ device_installation_id: "eve's" })).code).toBe("DEVICE_NOT_FOUND");
});
