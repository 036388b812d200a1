import { afterAll, vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

// where a test names no limit of its own, a second would be all it has
const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });
// the next file may run in the same process
afterAll(() => {
  vi.waitFor = waitFor;
  vi.unstubAllGlobals();
});
