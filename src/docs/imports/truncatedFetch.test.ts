/*
 * Tests the check for cut fetch results with one envelope that passes, then with copies in which a
 * single field is changed, so that each of these conditions is shown to count by itself.
 */
import { expect, it } from "vitest";
import { isTruncatedFetchEnvelope } from "./truncatedFetch.ts";

it("knows the beginning of a fetched page from the whole of it, and from any other text", () => {
  const data = {
    title: "News",
    content: "Today",
    url: "https://example.com",
    wordCount: 1,
    quality: { ok: true },
    fallback_used: "",
    truncated: true,
    content_length: 900,
    full_content_path: "/tmp/news.md",
  };
  const isCut = (changes: object) =>
    isTruncatedFetchEnvelope(JSON.stringify({ ok: true, data: { ...data, ...changes } }));
  expect(isCut({})).toBe(true);
  // "Today" has five characters, so a content_length of 5 means that nothing is missing.
  for (const changes of [
    { truncated: false },
    { content_length: 5 },
    { url: "news" },
    { full_content_path: " " },
  ])
    expect(isCut(changes), JSON.stringify(changes)).toBe(false);
  // "{" looks like JSON but can't be parsed, and must give false instead of throwing.
  expect(["# News", "{", "null"].map(isTruncatedFetchEnvelope)).toEqual([false, false, false]);
});
