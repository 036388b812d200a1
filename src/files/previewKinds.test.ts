import { expect, test } from "vitest";
import { resolvePreviewKind, resolvePreviewRoute } from "./previewKinds.ts";

test.each([
  [{ mimeType: "text/plain", filename: "a.md", url: "x.json" }, "md", "filename"],
  [{ mimeType: "text/plain", url: "https://a.example/b.md?x=1.png" }, "md", "url"],
  [{ mimeType: "text/plain", filename: "a.log", url: "https://a.example/b.md" }, "txt", "mime"],
  [{ mimeType: " Application/PDF ; q=1", filename: "a.png" }, "pdf", "mime"],
  // browsers call them films
  [{ mimeType: "video/mp2t", filename: "till.ts" }, "txt", "filename"],
  [{ filename: "照片.JPG", url: "https://a.example/b.pdf" }, "image", "filename"],
  [{ mimeType: "application/octet-stream", url: "/files/talk.MP4" }, "video", "url"],
] as const)("%j shows as %s", (facts, previewKind, confidence) => {
  expect(resolvePreviewKind(facts)).toEqual({ previewKind, confidence });
});

test("what no one can show has no kind", () => {
  expect(resolvePreviewKind({ mimeType: "application/zip", filename: "a.zip" })).toBeUndefined();
});

test.each([
  [{ url: "https://a.example/plan.pdf" }, "preview"],
  [{ url: "https://a.example/plan.pdf", forceBrowser: true }, "browser"],
  [{ url: "https://a.example/" }, "browser"],
  // a page about the file
  [{ url: "https://code.example/blob/main/README.md" }, "browser"],
  [{ url: "https://a.example/x", filename: "README.md" }, "preview"],
  [{ url: "data:image/png;base64,aaaa" }, "preview"],
  [{ url: "  " }, "unknown"],
  [{ url: "norvane://resource/kivdoc/a.pdf" }, "unknown"],
])("%j goes to: %s", (hints, kind) => {
  expect(resolvePreviewRoute(hints)).toMatchObject({ kind });
});
