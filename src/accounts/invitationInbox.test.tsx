/*
 * Runs the inbox host with the real auth and inbox stores against a fake list of waiting
 * invitations. Each test changes that list, announces the change through the window event, and
 * then looks at the store and the open dialogs.
 */
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { useAuthStore } from "./authStore.ts";
import {
  INVITATION_RECEIVED_EVENT,
  type OrganizationInvitation,
  OrganizationInvitationApi,
} from "./invitationApi.ts";
import { InvitationInboxHost, useInvitationInboxStore } from "./invitationInbox.tsx";

const invitation = (id: string) =>
  ({ id, organization_id: id, organization_name: `Team ${id}`, role: "editor" }) as OrganizationInvitation;

/**
 * Plays the server's list. The mock reads it at call time, so a new value counts from the next
 * refresh on.
 */
let waiting: OrganizationInvitation[];
const inbox = () => useInvitationInboxStore.getState();
const dialogs = () => screen.queryAllByRole("dialog").length;

beforeEach(() => {
  vi.spyOn(OrganizationInvitationApi, "listMyPendingInvitations").mockImplementation(async () => waiting);
  signIn("ada");
});

function signIn(id: string) {
  useAuthStore.setState({ authPhase: "authenticated", user: { id, nickname: "Ada" } as never });
}

/**
 * The asynchronous act gives the refresh that the event starts time to reach the store before the
 * test goes on.
 */
async function announce(detail: object) {
  await act(async () => window.dispatchEvent(new CustomEvent(INVITATION_RECEIVED_EVENT, { detail })));
}

test("one waiting invitation opens by itself, and later ones leave the user in peace", async () => {
  waiting = [invitation("a")];
  render(<InvitationInboxHost />);
  await waitFor(() => expect(inbox().activeInvitation?.id).toBe("a"));
  // This invitation was not chosen from the list, so `cameFromList` is false and closing it opens
  // no list.
  act(inbox().closeResponse);
  waiting = [invitation("a"), invitation("b")];
  await announce({ invitationId: "b", isSync: true });
  expect(inbox().pending).toHaveLength(2);
  expect(dialogs()).toBe(0);
});

test("several are listed and answered one after the other; an emptied list does not come back", async () => {
  waiting = [invitation("a"), invitation("b")];
  vi.spyOn(OrganizationInvitationApi, "respondToInvitation").mockResolvedValue({} as never);
  render(<InvitationInboxHost />);
  for (const name of [/Team a/, /Team b/]) {
    await userEvent.click(await screen.findByRole("button", { name }));
    // Shortened before the refusal, because `onResponded` loads the list again and would otherwise
    // bring the answered invitation back.
    waiting = waiting.slice(1);
    await userEvent.click(await screen.findByRole("button", { name: "拒绝" }));
  }
  await waitFor(() => expect(dialogs()).toBe(0));
  // Arrives after the list has emptied. `take` closed the list then, so "c" is only counted as
  // pending.
  waiting = [invitation("c")];
  await announce({ isSync: true });
  expect(inbox().pending).toHaveLength(1);
  expect(dialogs()).toBe(0);
});

test("an invitation that was answered elsewhere closes; signing out empties the inbox at once", async () => {
  waiting = [invitation("a"), invitation("b")];
  render(<InvitationInboxHost />);
  await waitFor(() => expect(inbox().listOpen).toBe(true));
  // Chosen while the list is open, so the list returns once "a" has closed. That makes the final
  // check for `listOpen: false` depend on the reset at sign-out.
  act(() => inbox().selectInvitation(waiting[0]!));
  waiting = [invitation("b")];
  await announce({ isSync: true });
  expect(inbox().activeInvitation).toBeNull();

  act(() => useAuthStore.setState({ authPhase: "unauthenticated", user: null }));
  expect(inbox()).toMatchObject({ pending: [], listOpen: false });
});
