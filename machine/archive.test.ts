import { strToU8, zipSync } from "fflate";
import { expect, it } from "vitest";
import { openArchive } from "./archive.ts";

const text = (bytes: Uint8Array | null) => bytes && new TextDecoder().decode(bytes);

it("gives the entries of a file by their names", async () => {
  const archive = await openArchive(
    zipSync({ word: { "document.xml": strToU8("<w/>") }, "图片.png": strToU8("p") }),
  );
  expect(archive.names).toEqual(["word/document.xml", "图片.png"]);
  expect(text(await archive.read("word/document.xml"))).toBe("<w/>");
  expect(text(await archive.read("图片.png"))).toBe("p");
  expect(await archive.read("word")).toBeNull();
  await archive.verify();
  archive.close();
});

it("refuses what is no archive, and what would unpack to too much", async () => {
  const zeros = new Uint8Array(1000);
  const limits = { entries: 3, entryBytes: 1000, totalBytes: 2000 };
  const open = (entries: Record<string, Uint8Array>) => openArchive(zipSync(entries), limits);
  (await open({ a: zeros, b: zeros })).close();
  const tooLarge = { code: "TOO_LARGE" };
  await expect(open({ a: new Uint8Array(1001) })).rejects.toMatchObject(tooLarge);
  await expect(open({ a: zeros, b: zeros, c: zeros })).rejects.toMatchObject(tooLarge);
  await expect(
    open({ a: zeros.subarray(999), b: zeros.subarray(999), c: zeros.subarray(999), d: zeros.subarray(999) }),
  ).rejects.toMatchObject(tooLarge);
  await expect(openArchive(strToU8("no archive at all"))).rejects.toMatchObject({ code: "DAMAGED" });
  await expect(openArchive(zipSync({ "../../etc/passwd": zeros }))).rejects.toMatchObject({
    code: "DAMAGED",
  });
});

it("stops an entry that gives more than it announced", async () => {
  const bytes = zipSync({ a: new Uint8Array(10_000_000) });
  const directory = Buffer.from(bytes.buffer).lastIndexOf("PK\x01\x02", undefined, "latin1");
  new DataView(bytes.buffer).setUint32(directory + 24, 1000, true);
  const archive = await openArchive(bytes);
  const damaged = { code: "DAMAGED" };
  await expect(archive.read("a")).rejects.toMatchObject(damaged);
  await expect(archive.verify()).rejects.toMatchObject(damaged);
  archive.close();
});
