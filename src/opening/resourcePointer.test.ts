/*
 * Pins down how links are parsed into pointers and written back: the round trip, the reading of
 * query facts, and the fallback for links that name no resource.
 */
import { expect, test } from "vitest";
import { parseResourcePointer, serializeSelfFormat } from "./resourcePointer.ts";

test.each([
  "norvane://resource/kivdoc/abc",
  "norvane://resource/file/%2FUsers%2Fa%2Fb.md?hint=kivfiles&title=b.md",
  "norvane://resource/kivdata/t1?recordIds=r1&recordIds=r2&recordIds=r3",
])("%s is read and written alike", (link) => {
  // `raw` keeps the link as given, while the last check needs escapes and the order of repeated
  // keys to survive.
  const pointer = parseResourcePointer(link);
  expect(pointer).toMatchObject({ scheme: "norvane", raw: link });
  expect(serializeSelfFormat(pointer)).toBe(link);
});

test("a resource link tells type, id, app and further facts", () => {
  const pointer = parseResourcePointer(
    "norvane-dev://resource/KivData/a%2Fb?hint=&hint=kivdata&n=1&n=2&title=A+b",
  );
  // The empty first hint is skipped, "-dev" is dropped and the type is lowercased.
  expect(pointer).toMatchObject({ scheme: "norvane", type: "kivdata", id: "a/b", hint: "kivdata" });
  // A repeated key becomes a list, a single one stays a string.
  expect(pointer.meta).toEqual({ n: ["1", "2"], title: "A b" });
});

test.each([
  ["norvane://resource//abc", "norvane"],
  ["norvane://resource/kivdoc/", "norvane"],
  ["https://example.com/a?b=1", "https"],
  ["mailto:a@example.com", "mailto"],
  ["docs/plan.md", "unknown"],
])("%s stands whole, with the scheme %s", (link, scheme) => {
  expect(parseResourcePointer(link)).toEqual({ scheme, type: null, id: link, raw: link, hint: null });
});

test("a stray percent sign costs no link", () => {
  // "%.m" is no valid escape, so the id stays undecoded.
  expect(parseResourcePointer("norvane://resource/file/100%.md").id).toBe("100%.md");
});
