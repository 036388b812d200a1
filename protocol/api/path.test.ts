/*
 * Checks paths as a URL parser reads them, after dot segments are resolved.
 */
import { expect, it } from "vitest";
import { path } from "./path.ts";

// URL also resolves "%2e%2e" as "..", so its percent signs must arrive encoded, as "%252e%252e".
it.each(["..", ".", "../tables", "%2e%2e", "a?b#c"])("keeps the id %j within its own segment", (id) => {
  const { pathname } = new URL(path`/records/${id}/comments`, "http://localhost");
  expect(pathname).toMatch(/^\/records\/[^/]+\/comments$/);
});
