/*
 * Tests storage mostly over HTTP, against one backend that all tests here share, which is why
 * those that need people sign up their own. A file's way is presign, then PUT to the address it
 * returned, then confirm; `upload` goes all of it, and tests of a single step call the three
 * helpers themselves. backend.skip moves the time on to let addresses and abandoned files expire.
 * The warnings about disk and plan are checked by calling their functions directly.
 */
import { createHash } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import {
  STORAGE,
  type PresignAnswer,
  type StorageStatistics,
  type StoredFileRecord,
} from "#protocol/api/storage.ts";
import { DAY, HOUR } from "../core/time.ts";
import { checkLimits, warnOfPlan } from "./limits.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
// Vitest would take a function returned from beforeAll for a clean-up, so void drops the assigned
// value.
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

const MEGABYTE = 1024 * 1024;
const GIGABYTE = 1024 * MEGABYTE;
const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

/**
 * The default name has a path, a space and Chinese letters, so that uploads also show it comes
 * back unchanged. `more` is spread last and can replace the size, which lets a test announce a
 * large file without having one.
 */
const presign = (person: TestPerson, content: string, more: object = {}) =>
  backend.request<PresignAnswer>("POST", STORAGE.PRESIGN, {
    token: person.token,
    body: {
      file_name: "../报告 1.txt",
      file_size: Buffer.byteLength(content),
      content_type: "text/plain",
      ...more,
    },
  });
const put = (url: string, body: string, contentType = "text/plain") =>
  fetch(url, { method: "PUT", body, headers: { "Content-Type": contentType } });
const confirm = (person: TestPerson, object_key: string) =>
  backend.request<StoredFileRecord>("POST", STORAGE.CONFIRM, { token: person.token, body: { object_key } });

/**
 * The content type goes to both presign and PUT, because the backend refuses a transfer whose type
 * differs from the announced one. A refused PUT fails the test here, so this helper suits only
 * files that should arrive.
 */
async function upload(
  person: TestPerson,
  content: string,
  more: { content_type?: string; [key: string]: unknown } = {},
) {
  const { data } = await presign(person, content, more);
  expect((await put(data!.presigned_url, content, more.content_type)).status).toBe(200);
  return (await confirm(person, data!.object_key)).data!;
}

describe("what fills an organisation's storage", () => {
  it("is summed up by what it belongs to, and names no file that isn't theirs to read", async () => {
    const { id, owner, add } = await backend.createTeam();
    const editor = await add("editor");
    // Two megabytes are above the size from which files are listed as large; the five bytes of
    // "small" are not.
    const content = "x".repeat(2 * MEGABYTE);
    await upload(owner, content, { organization_id: id, content_type: "video/mp4", module: "chat" });
    // "constructor" is a name that every object inherits, so a careless lookup in the table of
    // modules would find something. It has to count as other.
    await upload(editor, "small", { organization_id: id, module: "constructor" });
    const seenBy = async ({ token }: TestPerson) =>
      (await backend.request<StorageStatistics>("GET", STORAGE.STATISTICS(id), { token })).data!;

    const ofOwner = await seenBy(owner);
    const [large, small] = [
      { used: 2 * MEGABYTE, file_count: 1 },
      { used: 5, file_count: 1 },
    ];
    // Arrays must match here in length and order, so this also proves that the largest come first
    // and that the small file isn't among the large ones. The total is 2,097,152 + 5 bytes.
    expect(ofOwner).toMatchObject({
      used: 2 * MEGABYTE + 5,
      file_count: 2,
      by_module: [
        { module: "chat", ...large },
        { module: "other", ...small },
      ],
      by_type: [
        { type: "video", ...large },
        { type: "document", ...small },
      ],
      by_member: [
        { user_id: owner.id, ...large },
        { user_id: editor.id, ...small },
      ],
      large_files: [{ type: "video", bytes: 2 * MEGABYTE, name: "../报告 1.txt" }],
    });
    const ofEditor = await seenBy(editor);
    expect(ofEditor.by_member).toEqual([]);
    // The editor still sees that a large file takes up room, but not what it is called.
    expect(ofEditor.large_files[0]).not.toHaveProperty("name");
    // A person carries a token and so can serve directly as the request's options. This one is no
    // member of the team.
    expect((await backend.request("GET", STORAGE.STATISTICS(id), await backend.signUp())).status).toBe(403);
  });

  it.each([
    ["slide", "kivslide"],
    ["im-picture", "chat"],
    ["task_file", "chat"],
  ])("counts what belongs to a “%s” as %s", async (context, module) => {
    const { id, owner } = await backend.createTeam();
    const { file_id } = await upload(owner, "picture", { organization_id: id });
    // The upload names no module and would count as other; only the claim gives it the context
    // that is tested.
    backend.storage.claim(file_id, owner.id, context, "it");
    const { token } = owner;
    const { data } = await backend.request<StorageStatistics>("GET", STORAGE.STATISTICS(id), { token });
    expect(data!.by_module).toMatchObject([{ module }]);
  });
});

describe("uploads", () => {
  it("come back as they were sent, whole or in part, and harmless", async () => {
    const file = await upload(await backend.signUp(), "<script>1</script>", { content_type: "text/plain" });
    expect(file).toMatchObject({ file_name: "../报告 1.txt", file_size: 18 });
    const whole = await fetch(file.access_url);
    expect(await whole.text()).toBe("<script>1</script>");
    // The content is a script, which must not run when a browser opens the address. The sandbox
    // policy and the ban on guessing another type see to that.
    expect(whole.headers.get("Content-Security-Policy")).toMatch(/^sandbox;/);
    expect(whole.headers.get("X-Content-Type-Options")).toBe("nosniff");
    // Both ends of a range are included: bytes 1 to 6 of the 18 are the six letters after the
    // first "<".
    const part = await fetch(file.access_url, { headers: { Range: "bytes=1-6" } });
    expect([part.status, part.headers.get("Content-Range"), await part.text()]).toEqual([
      206,
      "bytes 1-6/18",
      "script",
    ]);
  });

  it("take only what was announced, at their own address, in time", async () => {
    const ada = await backend.signUp();
    const eve = await backend.signUp();
    const { data } = await presign(ada, "12345");
    const { presigned_url: address, object_key } = data!;
    const other = (await presign(eve, "12345")).data!;

    // Nothing has been sent yet, so there is no hash and nothing to confirm.
    expect((await confirm(ada, object_key)).code).toBe("UPLOAD_INCOMPLETE");
    // Four and six bytes both miss the announced five. Neither failure uses up the address, since
    // the right content is accepted at it further down.
    expect((await put(address, "1234")).status).toBe(409);
    expect((await put(address, "123456")).status).toBe(409);
    expect((await put(address, "12345", "text/html")).status).toBe(400);
    // This puts the id of Eve's file into Ada's address and keeps the query, which was made for
    // another id.
    expect((await put(address.replace(object_key, other.object_key), "12345")).status).toBe(403);
    expect((await put(address, "12345")).status).toBe(200);
    expect((await confirm(eve, object_key)).code).toBe("UPLOAD_NOT_FOUND");
    const { data: file } = await confirm(ada, object_key);
    // Confirming twice gives the same record, so a client that lost the first answer can simply
    // ask again.
    expect((await confirm(ada, object_key)).data).toEqual(file);
    // what others may already have read doesn't change any more
    expect((await put(address, "54321")).status).toBe(403);

    // The other address was never used and is refused now only because its time is over.
    backend.skip(HOUR);
    expect((await put(other.presigned_url, "12345")).status).toBe(403);
  });

  it("stay as they were confirmed, also when another transfer to the same address ends later", async () => {
    const ada = await backend.signUp();
    const { presigned_url: address, object_key } = (await presign(ada, "12345")).data!;
    // A stream as the body keeps the first transfer open for as long as the test wants. Node's
    // fetch demands duplex "half" for it, which the type of the options lacks, hence the cast.
    const { writable, readable } = new TransformStream();
    const headers = { "Content-Type": "text/plain" };
    const late = fetch(address, { method: "PUT", headers, body: readable, duplex: "half" } as RequestInit);
    const writer = writable.getWriter();
    await writer.write(Buffer.from("abc"));

    await put(address, "12345");
    const { data: file } = await confirm(ada, object_key);
    // With these two bytes the late transfer has exactly the announced five. Its size is right, so
    // the 403 can only come from the second look at confirmed_at once the content has arrived.
    await writer.write(Buffer.from("de"));
    await writer.close();
    expect((await late).status).toBe(403);
    expect(await (await fetch(file!.access_url)).text()).toBe("12345");
  });

  it("are private unless they say otherwise", async () => {
    const [ada, eve] = [await backend.signUp(), await backend.signUp()];
    const file = await upload(ada, "secret");
    const avatar = await upload(ada, "avatar", { is_public: true });
    // Origin and path without the query: knowing the id alone opens no private file.
    const { origin, pathname } = new URL(file.access_url);
    expect((await fetch(origin + pathname)).status).toBe(403);
    const read = (person: TestPerson, id: string) =>
      backend.request<StoredFileRecord>("GET", STORAGE.FILE(id), { token: person.token });
    expect((await read(eve, file.file_id)).status).toBe(403);
    expect((await read(eve, avatar.file_id)).status).toBe(200);

    const { data: fresh } = await read(ada, file.file_id);
    // The address of the private file has run out by now, while the public one still works with
    // the address from its upload.
    backend.skip(3 * DAY);
    expect((await fetch(fresh!.access_url)).status).toBe(403);
    expect(await (await fetch(avatar.access_url)).text()).toBe("avatar");
  });

  it("need no transfer for a content that the same person stored already", async () => {
    const [ada, eve] = [await backend.signUp(), await backend.signUp()];
    const content = "the same again";
    const first = await upload(ada, content);
    const again = (person: TestPerson, hash_algorithm: string) =>
      presign(person, content, { file_hash: sha256(content), hash_algorithm });
    const { instant } = (await again(ada, "sha256")).data!;
    // The repeated content becomes a file with its own id, readable at once although no PUT was
    // made.
    expect(instant?.file_id).not.toBe(first.file_id);
    expect(await (await fetch(instant!.access_url)).text()).toBe(content);
    // two files may share their samples, and a hash alone proves no right to the file
    expect((await again(ada, "sha256-sampled")).data?.instant).toBeUndefined();
    expect((await again(eve, "sha256")).data?.instant).toBeUndefined();
  });

  it("warn before the disk is full and leave the last gigabyte to the computer", () => {
    const image = { contentType: "image/png", size: 10 * MEGABYTE };
    const levelWith = (gigabytes: number) =>
      checkLimits(image, { free: gigabytes * GIGABYTE, size: 100 * GIGABYTE });
    expect(levelWith(50)).toBeUndefined();
    // With 0 digits closeTo accepts a difference of less than 0.5, and 95 of 100 GB are in use.
    expect(levelWith(5)).toEqual({ level: "warning", usage_percent: expect.closeTo(95, 0) });
    expect(levelWith(1.5)).toMatchObject({ level: "critical" });
    // The picture of 10 MB would fit into what is free, but only by using part of the last
    // gigabyte.
    expect(() => levelWith(1)).toThrow("DISK_FULL");
  });

  // The values sit on the thresholds: 0.79 is still silent, 0.8 already warns and 1 is critical.
  it.each([
    [null, undefined],
    [0.79, undefined],
    [0.8, { level: "warning", usage_percent: 80 }],
    [1, { level: "critical", usage_percent: 100 }],
  ])("warn before the plan's storage is full, with %d of it used", (used, warning) =>
    expect(warnOfPlan(used)).toEqual(warning),
  );

  it("have a greatest size", async () => {
    // The announced size alone is refused; no content of that length is ever made or sent.
    const film = { file_size: 501 * MEGABYTE, content_type: "video/mp4" };
    expect(await presign(await backend.signUp(), "", film)).toMatchObject({
      status: 413,
      message: "Files can be up to 500 MB.",
    });
  });

  it("go when nobody confirmed them for a week, or with their organisation, and no others do", async () => {
    const ada = await backend.signUp();
    const team = await backend.createTeam(ada);
    const kept = await upload(ada, "kept", { is_public: true });
    const ofTeam = await upload(ada, "of the team", { organization_id: team.id });
    const { data: abandoned } = await presign(ada, "abandoned");
    // The content arrives in full but is never confirmed, so it lies on the disk without being a
    // finished file.
    await put(abandoned!.presigned_url, "abandoned");
    const stored = () =>
      readdirSync(join(backend.dataDir, "backend", "objects"), { recursive: true, withFileTypes: true }).map(
        ({ name }) => name,
      );
    // Both objects have to be there first, or their absence at the end would prove nothing.
    expect(stored()).toEqual(expect.arrayContaining([ofTeam.file_id, abandoned!.object_key]));

    await backend.request("DELETE", ORGANIZATION.DELETE(team.id), { token: ada.token });
    backend.skip(8 * DAY);
    await backend.crash(); // every start cleans up
    // The clean-up may still be running when the backend answers again, so the folder is polled.
    await expect.poll(stored).not.toContain(ofTeam.file_id);
    expect(stored()).not.toContain(abandoned!.object_key);
    expect(await (await fetch(kept.access_url)).text()).toBe("kept");
  });
});
