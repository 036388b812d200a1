import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

/** Waits for what a backend of this process does within milliseconds, and answers what the check does. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, { timeout: PATIENCE_MS, interval: 10 });
