/*
 * Checks how an uploaded file is found and when it is kept from showing. The block reasons and
 * formats are tested as plain functions; the lookups run through a stubbed `apiRequest`, which
 * answers from `answers` and notes each path in `asked`. Each lookup test has to fill `answers`
 * before it calls `findCloudFile`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { localFilePreviewRegistry } from "../previewFormats.ts";
import { blockReasonOf, failureKindOf, findCloudFile, resolvePaneFormat } from "./cloudFile.ts";

const link = {
  url: "http://files/a",
  file_name: "a.md",
  mime_type: "text/markdown",
  file_size: 5,
  preview_eligible: true,
  mime_preview_safe: true,
};

/** What the backend knows, or the status of its refusal, by the end of the address. */
let answers: Record<string, object | number> = {};
const asked: string[] = [];
const apiRequest = async ({ url }: { url: string }) => {
  asked.push(new URL(url).pathname);
  // What isn't listed is refused with 404, so a test names only the answers it needs.
  const answer = answers[url.split("/").at(-1)!] ?? 404;
  if (typeof answer === "number") return { status: answer, headers: {}, data: { success: false } };
  return { status: 200, headers: {}, data: { success: true, data: answer } };
};
beforeEach(() => {
  asked.length = 0;
  vi.stubGlobal("Norvane", { apiRequest });
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});

const MEGABYTE = 1024 * 1024;
// Texts with a safe type and pages pass even when the server refuses them. The limit on size
// counts only for formats with a binary preview, so the film passes at the size that blocks the
// PDF.
test.each([
  ["notes.md", { preview_eligible: false }, undefined],
  ["notes.md", { preview_eligible: false, mime_preview_safe: false }, "unsafe_mime"],
  ["page.html", { preview_eligible: false, mime_preview_safe: false }, undefined],
  ["plan.pdf", { preview_eligible: false }, "size_limit"],
  ["plan.pdf", { preview_eligible: false, mime_preview_safe: false }, "unsafe_mime"],
  ["plan.pdf", { file_size: 500 * MEGABYTE }, "size_limit"],
  ["plan.pdf", { file_size: 5 * MEGABYTE }, undefined],
  // played, not fetched
  ["film.mp4", { file_size: 500 * MEGABYTE }, undefined],
] as const)("%s with %j is kept from showing by: %s", (name, facts, expected) => {
  expect(blockReasonOf(localFilePreviewRegistry.getByPath(name), { ...link, ...facts })).toBe(expected);
});

test("the library's own type counts, but for pages", () => {
  // "odd" is no registered type, so the name decides there.
  const formatOf = (type: string, name: string) => resolvePaneFormat({ file_type: type }, name)?.fileType;
  expect([formatOf("pdf", "a.txt"), formatOf("text", "a.html"), formatOf("odd", "a.md")]).toEqual([
    "pdf",
    "html",
    "markdown",
  ]);
});

const entry = (meta: object) => ({
  tabKey: "file:item",
  type: "file",
  id: "item",
  meta: { resource_id: "stored", ...meta },
});

// The first place known wins: `space_id`, then `organization_id`, then `spaceId`. The address uses
// the entry's id, while the detail carries the stored file's.
test.each([
  [{ space_id: "s", organization_id: "o", spaceId: "f" }, "/context/workspaces/s/files/item/download-url"],
  [{ organization_id: "o", spaceId: "f" }, "/context/organizations/o/files/item/download-url"],
  [{ spaceId: "f" }, "/context/workspaces/f/files/item/download-url"],
])("an entry of a library with %j is asked for at %s", async (meta, address) => {
  answers = { "download-url": link };
  expect(await findCloudFile(entry(meta))).toMatchObject({ detail: { fileId: "stored", url: link.url } });
  expect(asked[0]).toMatch(new RegExp(`${address}$`));
});

test("a file outlives its entry; else the reason for the entry counts", async () => {
  const stored = { file_name: "a.md", access_url: "http://files/b", content_type: "text/markdown" };
  // Only the stored file has an answer: the entry's request gets 404, and the lookup goes on with
  // `resource_id`.
  answers = { stored: { ...stored, file_size: 5 } };
  expect(await findCloudFile(entry({ spaceId: "f" }))).toMatchObject({ detail: { url: "http://files/b" } });
  const kinds: unknown[] = [];
  for (const status of [403, 404, 500]) {
    // Here the stored file is missing too, with 404 each time. The kinds still follow the entry's
    // status, because the first error is thrown again when the second lookup fails.
    answers = { "download-url": status };
    kinds.push(await findCloudFile(entry({ spaceId: "f" })).catch(failureKindOf));
  }
  expect(kinds).toEqual(["access_denied", "missing", "load_failed"]);
});
