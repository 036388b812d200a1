import { cleanup, configure } from "@testing-library/react";
import { afterEach } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

configure({ asyncUtilTimeout: PATIENCE_MS });

afterEach(() => {
  cleanup();
  localStorage.clear();
});

// the texts that the tests look for
Object.defineProperty(navigator, "languages", { value: ["zh-CN"], configurable: true });
