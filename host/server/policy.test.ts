import { expect, test } from "vitest";
import type { PageEnvironment } from "#protocol/host/environment.ts";
import { contentPolicy } from "./policy.ts";

test("a page may talk to the addresses among its settings, and to nothing that only looks like one", () => {
  const environment = {
    api: "http://127.0.0.1:27801/api",
    task: "chat:input.first",
  } as unknown as PageEnvironment;
  const policy = contentPolicy("", { environment, contentOrigin: "http://content" }, "http://pages");
  expect(policy).toContain("connect-src 'self' ws://pages blob: http://content http://127.0.0.1:27801;");
});
