/*
 * Fills the stores with queued and started subagents, a command and its address, then checks which
 * rows the list shows and what its headline says.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { noteSubagentQueued, noteSubagentStarted } from "#src/chat/runtime/subagents.ts";
import { changeRuntime } from "#src/chat/runtime/useChatRuntimeStore.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { BackgroundTasks } from "./backgroundTasks.tsx";

test("what an agent waits for stands above the composer: subagents in the background, and commands", async () => {
  // The language and its texts must be there before rendering, as the headline is compared in
  // English below.
  await i18n.changeLanguage("en-US");
  await loadTexts(["chat"]);
  const queued = { parent_tool_call_id: "call", task: "", position: 1 };
  noteSubagentQueued("s", { ...queued, subagent_run_id: "1", label: "Read the prices", background: true });
  // Not in the background, so it must be missing from the rows.
  noteSubagentQueued("s", { ...queued, subagent_run_id: "2", label: "Count the tests", background: false });
  const started = { ...queued, parent_run_id: "r", model_name: "m", background: true, started_at: 1 };
  noteSubagentStarted("s", { ...started, subagent_run_id: "3", label: "Find a name" });
  changeRuntime(() => ({
    backgroundCommandsBySessionId: {
      s: { commands: [{ terminal_id: "t", command: "npm run dev" }], addresses: ["http://127.0.0.1:3000"] },
    },
  }));
  render(
    <TooltipProvider>
      <BackgroundTasks sessionId="s" scopeKey="conversation:s" />
    </TooltipProvider>,
  );
  const rows = screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  // Compares the whole list, so number and order count: subagents, then commands, then addresses.
  expect(rows).toEqual([
    expect.stringContaining("Read the prices"),
    expect.stringContaining("Find a name"),
    expect.stringContaining("npm run dev"),
    "http://127.0.0.1:3000",
  ]);
  // with the menu and the keys of every link, which open it in a tab
  expect(screen.getByRole("link").getAttribute("href")).toBe("http://127.0.0.1:3000");
  // Nothing here marks the session as busy, so the headline is the one for an agent that has
  // stopped while subagents go on, not the count of 3 tasks. The list starts open.
  expect(screen.getByRole("button", { expanded: true }).textContent).toMatch(/^Sub-agents are still working/);
});
