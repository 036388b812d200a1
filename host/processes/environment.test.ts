import { delimiter, resolve } from "node:path";
import { expect, it, vi } from "vitest";
import { personEnvironment } from "./environment.ts";

it("commands find the person's programs, and none of this installation's", async () => {
  const ours = resolve("node_modules/.bin");
  vi.stubEnv("SHELL", "");
  vi.stubEnv("PATH", [ours, "/home/me/node_modules/.bin", "/usr/bin"].join(delimiter));
  const { PATH } = await personEnvironment();
  expect(PATH?.split(delimiter)).toEqual(["/home/me/node_modules/.bin", "/usr/bin"]);
});
