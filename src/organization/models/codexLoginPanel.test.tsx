/*
 * Runs the sign-in panel against a fake host on `window`. A test sets `status` by hand and then
 * calls `tellChange`, which makes the panel read the status again, as a notice from the host
 * would. Calls that change the sign-in are noted in `done`, in order.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CodexStatus } from "#protocol/host/openaiCodex.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { CodexLoginPanel } from "./codexLoginPanel.tsx";

const OUT: CodexStatus = { connected: false, models: [] };
const IN: CodexStatus = { connected: true, models: [{ id: "codex:a", displayName: "GPT Plan" }] };
let status: CodexStatus;
/**
 * Filled when the panel subscribes on mounting, so it may be called only after `render`.
 */
let tellChange: () => void;
const done: string[] = [];
const onConnected = vi.fn();

beforeEach(async () => {
  await i18n.changeLanguage("en-US");
  await loadTexts(["organization"]);
  status = OUT;
  done.length = 0;
  onConnected.mockReset();
  const act = (name: string) => async () => void done.push(name);
  window.Norvane = {
    openaiCodex: {
      getStatus: async () => status,
      onStatusChanged: (listener: () => void) => {
        tellChange = listener;
        return () => undefined;
      },
      loginBrowser: act("login"),
      cancelLogin: act("cancel"),
      // Has to reset `status`: otherwise the reading right after the second `loginBrowser` would
      // still find `IN` and end that sign-in at once.
      logout: async () => {
        done.push("logout");
        status = OUT;
      },
    },
  } as never;
});
afterEach(() => void delete window.Norvane);

const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

// Two notices in a row start two readings, but the first one to arrive ends the wait, so
// `onConnected` is called once.
test("a sign-in ends with what the plan offers, told once, and can be begun anew", async () => {
  render(<CodexLoginPanel onConnected={onConnected} />);
  await press("Sign in with browser");
  status = IN;
  tellChange();
  tellChange();
  expect(await screen.findByText("GPT Plan")).toBeTruthy();
  expect(onConnected).toHaveBeenCalledExactlyOnceWith(IN);
  await press("Sign in again");
  await waitFor(() => expect(done).toEqual(["login", "logout", "login"]));
  await press("Cancel sign-in");
  expect(done.at(-1)).toBe("cancel");
  // somebody has signed in in another window
  status = IN;
  // Nobody waits here after the cancelling, so the plan is shown while the count of `onConnected`
  // stays at one.
  tellChange();
  expect(await screen.findByText("GPT Plan")).toBeTruthy();
  expect(onConnected).toHaveBeenCalledOnce();
});

test("who hasn't allowed their plan hears what helps", async () => {
  render(<CodexLoginPanel />);
  await press("Sign in with browser");
  // Still not connected, but the `problem` ends the wait, and with it the cancel button goes.
  status = { ...OUT, problem: "no_plan" };
  tellChange();
  expect(await screen.findByText(/allow it, or use an API key/)).toBeTruthy();
  expect(screen.queryByRole("button", { name: "Cancel sign-in" })).toBeNull();
});
