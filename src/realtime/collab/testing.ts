import { afterEach, beforeEach, vi } from "vitest";
import { runAllResetActions } from "#src/services/resets.ts";
import type { CollabProviderOptions } from "./state.ts";

/** A socket that never answers. */
class SilentSocket extends EventTarget {
  readyState = 0;
  close() {}
  send() {}
}

/** Has connections exist for tests that need nothing more of them. Time stands still until they move it. */
export function withSilentServer(): void {
  beforeEach(() => {
    vi.useFakeTimers();
    vi.stubGlobal("WebSocket", SilentSocket);
    for (const level of ["info", "warn"] as const)
      vi.spyOn(console, level).mockImplementation(() => undefined);
  });
  afterEach(async () => {
    await runAllResetActions("logout");
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
}

export const optionsOf = (documentName: string): CollabProviderOptions => ({
  serverUrl: "ws://127.0.0.1:9/collaboration",
  documentName,
  token: "first",
  user: { id: "me", name: "Me", color: "#888" },
  enableIndexedDB: false,
});
