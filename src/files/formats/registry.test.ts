/*
 * Checks how the registry finds formats by path and how it refuses clashing ones. A new registry
 * before each test keeps registrations from leaking between them.
 */
import { beforeEach, expect, test } from "vitest";
import { type LocalFilePreviewFormat, LocalFilePreviewFormatRegistry } from "./registry.ts";

const format = (fileType: string, ...extensions: string[]): LocalFilePreviewFormat => ({
  fileType,
  extensions,
  renderPreview: () => null,
});
let registry = new LocalFilePreviewFormatRegistry();
beforeEach(() => {
  registry = new LocalFilePreviewFormatRegistry([
    format("archive", ".GZ", ".tar.gz"),
    format("gzip", ".gzip"),
    { ...format("text", ".txt"), fileNames: ["Makefile", "notes.gzip"] },
  ]);
});

// Whole names are compared with their case, endings without it. "notes.gzip" also fits the ending
// of "gzip", but its whole name goes first.
test.each([
  ["C:\\work\\Makefile", "text"],
  ["/work/makefile", undefined],
  ["/work/a.TAR.gz", "archive"],
  ["/work/notes.gzip", "text"],
  ["/work/old.txt/readme", undefined],
])("%s is of the format %s", (path, fileType) => {
  expect(registry.getByPath(path)?.fileType).toBe(fileType);
});

// The refused formats bring the unused ending ".new", so finding it afterwards would betray a
// registration that stopped halfway.
test.each([
  [format("text", ".new"), "fileType 重复注册：text"],
  [format("new", ".new", "md"), '必须以 "." 开头：md'],
  [format("new", ".new", ".TXT"), "extension 重复注册：.txt"],
  [{ ...format("new", ".new"), fileNames: ["Makefile"] }, "fileName 重复注册：Makefile"],
])("a format that is there already is refused as a whole: %s", (refused, message) => {
  expect(() => registry.register(refused)).toThrow(message);
  expect(registry.getByPath("a.new")).toBeUndefined();
  expect(registry.getByFileType("NEW")).toBeUndefined();
  expect(registry.extensions()).toEqual([".gz", ".tar.gz", ".gzip", ".txt"]);
});
