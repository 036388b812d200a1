import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setImmediate as nextTurn } from "node:timers/promises";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { DEVICE } from "#protocol/api/device.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import {
  HOST_HEADER,
  HOST_KEY_FILE,
  HOST_KEY_HEADER,
  LOCAL_NOTICES,
  type LocalNotice,
} from "#protocol/api/notice.ts";
import {
  ORGANIZATION,
  ORGANIZATION_INVITATION,
  type InvitationRecord,
  type OrganizationRecord,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { type BackendOptions, createBackend } from "./server.ts";

type Answer<Data> = ApiEnvelope<Data> & { status: number };

export interface TestPerson extends LoginResult {
  id: string;
  phone: string;
  password: string;
  /** The token that the person's requests carry. */
  token: string;
}

/** Where the built pages are, of which strangers see some. */
const pagesDir = join(import.meta.dirname, "../dist");

export type TestBackend = Awaited<ReturnType<typeof startTestBackend>>;

/** A real backend on a free port and a folder that is empty or `filled`, whose clock the test moves. */
export async function startTestBackend(
  fill?: (dataDir: string) => void,
  /** The program that prints. */
  browser?: string,
  more: Pick<BackendOptions, "gitHub" | "catalogs" | "feishu" | "telegram" | "supportPicture"> = {},
) {
  const dataDir = mkdtempSync(join(tmpdir(), "norvane-backend-"));
  fill?.(dataDir);
  const database = join(dataDir, "backend/norvane.db");
  const isNew = !existsSync(database);
  if (isNew && emptyDatabase) {
    mkdirSync(dirname(database), { recursive: true, mode: 0o700 });
    writeFileSync(database, emptyDatabase);
  }
  let skipped = 0;
  const now = () => Date.now() + skipped;
  let backend = await createBackend({
    dataDir,
    port: 0,
    now,
    browser,
    passwordCost: 2 ** 4,
    pagesDir,
    ...more,
  });
  if (isNew) emptyDatabase ??= copyOf(database);
  const notices = new Array<LocalNotice>();
  const hostKey = readFileSync(join(dataDir, HOST_KEY_FILE), "utf8");
  const stopListening = await collectNotices(backend.url, hostKey, notices);
  let people = 0;
  let teams = 0;
  let workspaces = 0;

  /** The headers of requests whose body or answer is no JSON. */
  const headersOf = (token?: string): Record<string, string> => ({
    [HOST_HEADER]: "test",
    [HOST_KEY_HEADER]: hostKey,
    ...(token ? { Authorization: `Bearer ${token}` } : {}),
  });

  async function request<Data = unknown>(
    method: string,
    path: string,
    { body, token, headers }: { body?: unknown; token?: string | undefined; headers?: HeadersInit } = {},
  ): Promise<Answer<Data>> {
    const response = await fetch(`${backend.url}/api${path}`, {
      method,
      headers: {
        "Content-Type": "application/json",
        ...headersOf(token),
        ...(headers as Record<string, string>),
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    return { status: response.status, ...((await response.json()) as ApiEnvelope<Data>) };
  }

  /** The code that a request made the backend send. */
  async function codeAfter(work: Promise<Answer<unknown>>): Promise<string> {
    const before = notices.length;
    const { status, message } = await work;
    if (status !== 200) throw new Error(`No code was sent: ${status} ${message}`);
    while (notices.length === before) await new Promise((resolve) => setTimeout(resolve, 2));
    return notices.at(-1)?.code ?? "";
  }

  /** Somebody new, registered and signed in. */
  async function signUp(
    phone = `138${String(++people).padStart(8, "0")}`,
    password = "Correct-horse-1",
  ): Promise<TestPerson> {
    const send = request("POST", AUTH.SEND_CODE, { body: { username: phone, code_type: "register" } });
    const verification_code = await codeAfter(send);
    const { data } = await request<LoginResult>("POST", AUTH.REGISTER, {
      body: { phone, password, verification_code },
    });
    if (!data) throw new Error("The sign-up failed.");
    return { ...data, phone, password, id: data.user.id, token: data.access_token };
  }

  return {
    url: backend.url,
    // of the backend that runs now: a crash replaces it
    get routes() {
      return backend.routes;
    },
    get events() {
      return backend.events;
    },
    get gateway() {
      return backend.gateway;
    },
    get messaging() {
      return backend.messaging;
    },
    get collaboration() {
      return backend.collaboration;
    },
    get resources() {
      return backend.resources;
    },
    get search() {
      return backend.search;
    },
    get storage() {
      return backend.storage;
    },
    get askDevice() {
      return backend.askDevice;
    },
    dataDir,
    notices,
    now,
    headersOf,
    request,
    codeAfter,
    skip: (milliseconds: number) => void (skipped += milliseconds),

    signUp,

    /** Gives somebody a renewed token in the place of theirs, and answers it. */
    async renewToken(person: TestPerson): Promise<string> {
      const { refresh_token } = person;
      const { data } = await request<LoginResult>("POST", AUTH.REFRESH, { body: { refresh_token } });
      if (!data) throw new Error("The token was not renewed.");
      Object.assign(person, data, { token: data.access_token });
      return data.access_token;
    },

    /** A new workspace of this person's, in their own organisation unless another one is named. */
    async createWorkspace(person: TestPerson, organizationId?: string): Promise<WorkspaceRecord> {
      const { token } = person;
      const own = await request<OrganizationRecord>("GET", ORGANIZATION.DEFAULT, { token });
      const device = { fingerprint: `device of ${person.id}`, name: "Laptop", device_type: "desktop" };
      const rest = { os_info: { platform: "linux", arch: "x64" }, capabilities: [], app_version: "1.0.0" };
      await request("POST", DEVICE.REGISTER, { token, body: { ...device, ...rest } });
      const { data, message } = await request<WorkspaceRecord>("POST", WORKSPACE.CREATE, {
        token,
        body: {
          organization_id: organizationId ?? own.data!.id,
          name: "Work",
          device_installation_id: device.fingerprint,
          working_dir: `/work/${++workspaces}`,
          working_dir_type: "code",
        },
      });
      if (!data) throw new Error(`The workspace was not created: ${message}`);
      return data;
    },

    /** An organisation of this person, or of somebody new. */
    async createTeam(founder?: TestPerson) {
      const owner = founder ?? (await signUp());
      const { token } = owner;
      const body = { name: `Team ${++teams}` };
      const { data } = await request<OrganizationRecord>("POST", ORGANIZATION.CREATE, { token, body });
      if (!data) throw new Error("The organisation was not created.");
      return {
        id: data.id,
        owner,
        /** Takes in this person, or somebody new. */
        async add(role: OrganizationRole, newcomer?: TestPerson): Promise<TestPerson> {
          const member = newcomer ?? (await signUp());
          const invite = ORGANIZATION_INVITATION.CREATE_DIRECT(data.id);
          const invitation = await request<InvitationRecord>("POST", invite, {
            token: owner.token,
            body: { user_id: member.id, role },
          });
          const respond = ORGANIZATION_INVITATION.RESPOND(invitation.data!.id);
          await request("POST", respond, { token: member.token, body: { accept: true } });
          return member;
        },
      };
    },

    /** Starts again on the same address, from what is on disk at this moment: as after a crash. */
    async crash() {
      const disk = mkdtempSync(join(tmpdir(), "norvane-crashed-"));
      const isClosed = backend.close();
      // what was answered until now is there, and nothing more is answered
      cpSync(dataDir, disk, { recursive: true });
      await isClosed;
      // `fetch` notices in the next turn that the connections it keeps are gone
      await nextTurn();
      rmSync(dataDir, { recursive: true });
      cpSync(disk, dataDir, { recursive: true });
      rmSync(disk, { recursive: true });
      backend = await createBackend({ dataDir, port: Number(new URL(backend.url).port), now });
      // the next request must not go by a connection of before
      for (let turn = 0; turn < 2; turn++) await new Promise((resolve) => setImmediate(resolve));
    },

    async close() {
      stopListening();
      await backend.close();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** An empty database as the first backend of this process made it, which takes as long as all else at a start. */
let emptyDatabase: Buffer | undefined;

function copyOf(database: string): Buffer {
  const copy = `${database}-copy`;
  const connection = new DatabaseSync(database);
  connection.prepare("VACUUM INTO ?").run(copy);
  connection.close();
  const bytes = readFileSync(copy);
  rmSync(copy);
  return bytes;
}

async function collectNotices(url: string, key: string, into: LocalNotice[]): Promise<() => void> {
  const end = new AbortController();
  const stream = await fetch(url + LOCAL_NOTICES, {
    headers: { Authorization: `Bearer ${key}`, [HOST_HEADER]: "test" },
    signal: end.signal,
  });
  void readAll(stream, into).catch(() => {}); // ends with the test
  return () => end.abort();
}

async function readAll(stream: Response, into: LocalNotice[]) {
  let rest = "";
  for await (const piece of stream.body!.pipeThrough(new TextDecoderStream())) {
    const events = (rest + piece).split("\n\n");
    rest = events.pop() ?? "";
    for (const event of events) if (event.startsWith("data: ")) into.push(JSON.parse(event.slice(6)));
  }
}
