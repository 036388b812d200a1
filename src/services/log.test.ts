/*
 * Checks what the log in memory holds and what the console filter lets through. The first test
 * reads back lines from two loggers; the second puts a recording function behind the filter and
 * tries settings on it. Lines and filter are module state that outlasts a test.
 */
import { expect, test, vi } from "vitest";
import { createLogger, installConsoleFilter, logger, readRendererLog } from "./log.ts";

test("the renderer log holds readable lines without secrets", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  logger.debug("loaded %s in %dms", "App", 12, { ok: true });
  createLogger("API").warn("refused:", { error: new Error("no token"), accessToken: "abcd1234" });

  const [first, second] = readRendererLog().split("\n").slice(-2);
  expect(first).toMatch(/^\d{4}-.+Z DEBUG loaded App in 12ms {"ok":true}$/);
  expect(second).toContain(
    'WARN  [API] refused: {"error":{"name":"Error","message":"no token"},"accessToken":"<redacted>"}',
  );
});

test("the console filter narrows routine lines and follows its setting at once", () => {
  const written: unknown[][] = [];
  const write = (...args: unknown[]) => void written.push(args);
  // Must come before the install, which wraps whatever functions the console holds at that moment.
  Object.assign(console, { log: write, info: write, debug: write, warn: write });
  installConsoleFilter();

  const passes = (setting: { global?: string; stored?: string }, ...args: unknown[]) => {
    window.__NORVANE_LOG_FILTER__ = setting.global;
    localStorage.setItem("__norvane_log_filter", setting.stored ?? "");
    written.length = 0;
    console.debug(...args);
    return written.length === 1;
  };
  expect(passes({}, "anything")).toBe(true);
  expect(passes({ stored: " | " }, "anything")).toBe(true);
  expect(passes({ stored: " Bootstrap | Gateway" }, "[Bootstrap] App loaded")).toBe(true);
  expect(passes({ stored: "Bootstrap" }, "[Main] 开始渲染应用")).toBe(false);
  expect(passes({ stored: "Bootstrap" }, "step", { by: "Bootstrap" })).toBe(true);
  // A function has no JSON, so its source text is searched instead, and that lacks the piece.
  expect(passes({ stored: "Bootstrap" }, "step", () => 1)).toBe(false);
  // A blank global setting trims to nothing, so the stored one decides.
  expect(passes({ global: "  ", stored: "Bootstrap" }, "other")).toBe(false);
  expect(passes({ global: "other", stored: "Bootstrap" }, "other")).toBe(true);

  console.warn("always shown");
  // One line is from the last filtered call, which emptied the array first; the other is the
  // warning.
  expect(written).toHaveLength(2);
});
