/*
 * Checks the profile cache from request to shown name: batching, which source wins, what a reset
 * drops, and when people are asked for again. A fake host records the ids of each request in asked
 * and replies with whatever answer returns, so a test can delay, fail or change the server's
 * reply. The cache is module state shared by the tests and is therefore reset before each.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import type { AccountUser } from "#protocol/api/auth.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { runResetActions } from "#src/services/resets.ts";
import { collabUserOf } from "./collabUser.ts";
import { normalizeOrganization, useOrganizationStore } from "./organizationStore.ts";
import { normalizeProfile } from "./profiles/normalize.ts";
import { emitOrganizationSelected } from "./organization/signal.ts";
import { useDisplayName, useUserProfileCache } from "./userProfileCache.ts";

const cache = () => useUserProfileCache.getState();
const asked: string[][] = [];
let answer: (userIds: string[]) => unknown;

beforeEach(() => {
  cache().reset();
  asked.length = 0;
  answer = (userIds) => userIds.map((id) => ({ id, nickname: `${id} from the server`, revision: 3 }));
  // The cache sends no request without a selected organisation; its ids would just wait.
  useOrganizationStore.setState({ selectedOrganization: normalizeOrganization({ id: "o" }) });
  window.Norvane = {
    async apiRequest({ body }: ApiProxyRequest) {
      const userIds: string[] = JSON.parse(String(body)).user_ids;
      asked.push(userIds);
      return { status: 200, headers: {}, data: { success: true, data: { profiles: await answer(userIds) } } };
    },
  };
});

// The empty id is filtered out and "b" is kept once, so both calls end in one request. The third
// call finds everybody described by the server; the short wait gives a needless request time to
// show up.
test("what is asked for in one turn is fetched once, together", async () => {
  cache().ensureProfiles(["a", "b", ""]);
  cache().ensureProfiles(["b", "c"]);
  await vi.waitFor(() => expect(cache().getDisplayName("c")).toBe("c from the server"));
  cache().ensureProfiles(["a", "b", "c"]);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(asked).toEqual([["a", "b", "c"]]);
});

test("older copies and hints never replace what the server has said", () => {
  cache().upsertProfileHint({ id: "a", nickname: "hint" });
  expect(cache().getDisplayName("a")).toBe("hint");
  cache().upsertProfile({ id: "a", nickname: "third", revision: 3 });
  // Revision 2 loses to the stored 3. The hint after it is refused for another reason: the server
  // has already described this id.
  cache().upsertProfile({ id: "a", nickname: "second", revision: 2 });
  cache().upsertProfileHint({ id: "a", nickname: "hint" });
  expect(cache().getDisplayName("a")).toBe("third");
  expect(cache().getDisplayName("0123456789")).toBe("01234567");
});

test("in what all edit together, people carry the name that their organisation knows", () => {
  const account = { id: "a", nickname: "wang", username: "wang7", avatar: "" } as AccountUser;
  expect(collabUserOf(account).name).toBe("wang");
  cache().upsertProfile({ id: "a", nickname: "王芳", revision: 1 });
  expect(collabUserOf(account).name).toBe("王芳");
});

test("an answer from before a reset is dropped; a refresh asks for the same people again", async () => {
  const late = Promise.withResolvers<unknown>();
  answer = () => late.promise;
  cache().ensureProfiles(["a"]);
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  answer = () => [{ id: "a", nickname: "new", revision: 1 }];
  cache().refreshProfiles();
  // Revision 9 would beat revision 1, so only the check for an answer from before the reset can
  // keep "old" out.
  late.resolve([{ id: "a", nickname: "old", revision: 9 }]);
  await vi.waitFor(() => expect(cache().getDisplayName("a")).toBe("new"));
});

test("nobody shows as a number while they are being asked for, and who was asked for in vain is again later", async () => {
  const { result } = renderHook(() => useDisplayName("0123456789"));
  expect(result.current).toBe("");
  // Set in time, although the hook has rendered: the request leaves on a timer, after this turn.
  // The failure counts as asked, so the name goes from empty to the first eight characters of the
  // id.
  answer = () => Promise.reject(new Error("no connection"));
  await waitFor(() => expect(result.current).toBe("01234567"));
  answer = () => [{ id: "0123456789", nickname: "Mira" }];
  await runResetActions("reconnected", "o");
  await waitFor(() => expect(result.current).toBe("Mira"));
});

test("who was asked for before there was an organisation has a name in it, and one in the next", async () => {
  const select = (id: string) => {
    const organization = normalizeOrganization({ id });
    useOrganizationStore.setState({ selectedOrganization: organization });
    emitOrganizationSelected(organization);
  };
  useOrganizationStore.setState({ selectedOrganization: null });
  const { result } = renderHook(() => useDisplayName("0123456789"));
  // Lets the request timer fire without an organisation, which must leave the id waiting and not
  // lose it.
  await new Promise((resolve) => setTimeout(resolve));
  // An answer without this person: they count as asked but have no profile, hence the short id.
  answer = () => [];
  select("o");
  await waitFor(() => expect(result.current).toBe("01234567"));
  answer = () => [{ id: "0123456789", nickname: "Mira" }];
  // A change from "o" to "p" refreshes everybody, including those who were asked for and never
  // described.
  select("p");
  await waitFor(() => expect(result.current).toBe("Mira"));
});

// An existing v is replaced where it stands, a missing one is appended, other parameters stay, and
// no picture remains no picture.
test.each([
  ["https://x.test/a.png?v=1&s=2", "https://x.test/a.png?v=4&s=2"],
  ["/a.png?s=2", "/a.png?s=2&v=4"],
  ["/a.png", "/a.png?v=4"],
  ["", ""],
])("a new picture at %s gets a new address", (avatar, expected) => {
  expect(normalizeProfile({ id: "a", avatar, avatar_version: 4 }).avatar).toBe(expected);
});
