import { cleanup } from "@testing-library/react";
import { afterEach } from "vitest";

afterEach(() => {
  cleanup();
  localStorage.clear();
});

// the texts that the tests look for
Object.defineProperty(navigator, "languages", { value: ["zh-CN"], configurable: true });
