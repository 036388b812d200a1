import { afterEach } from "vitest";

afterEach(() => localStorage.clear());

// the texts that the tests look for
Object.defineProperty(navigator, "languages", { value: ["zh-CN"], configurable: true });
