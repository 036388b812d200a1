import { afterEach, expect, test, vi } from "vitest";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { WORDS_SAVED_MS } from "./constants.ts";
import { followServer } from "./followServer.ts";

afterEach(async () => {
  vi.useRealTimers();
  await runAllResetActions("logout");
});

test("the words in a conversation deleted elsewhere stay until the window that shows it has them", () => {
  vi.useFakeTimers();
  const on = vi.spyOn(getGateway(), "on").mockReturnValue(() => undefined);
  followServer();
  const [, tell] = on.mock.calls.find(([type]) => type === "chat.session.changed")!;
  changeComposer("conversation:s", { text: "Half a thought" });
  tell({ session_id: "s", space_id: "w", action: "deleted" } as never, {} as never);
  expect(composerContent("conversation:s").text).toBe("Half a thought");
  vi.advanceTimersByTime(WORDS_SAVED_MS);
  expect(composerContent("conversation:s").text).toBe("");
});
