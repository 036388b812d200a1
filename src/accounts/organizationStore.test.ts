/*
 * Runs the real store against a pretended server and checks what a user would see during and after
 * each change. Requests go through the host's apiRequest, which looks up a function in `answers`;
 * a test replaces single entries to hold an answer back, refuse it or lose it. Before each test
 * the store is led to the same start: three organisations loaded, "home" selected and settled, and
 * the records of calls emptied. Timers are fake, so waiting for a retry takes no real time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { accounts, fillAccountsPort } from "#src/services/accountsPort.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { followOtherWindows } from "./organization/otherWindows.ts";
import {
  normalizeOrganization,
  onOrganizationSelected,
  setCurrentSpaceOrganizationIdResolver,
  useOrganizationStore,
} from "./organizationStore.ts";

const organization = (id: string, more = {}) => ({ id, name: id.toUpperCase(), owner_id: "boss", ...more });
const member = (user_id: string, role: string) => ({ id: `m-${user_id}`, user_id, role, user: {} });

/** What the server answers by "METHOD /path"; a test holds answers back or makes them fail. */
let answers: Record<string, () => unknown>;
/**
 * There are three outcomes: a value becomes a success, undefined or a missing entry becomes a 500
 * with the message "down", and a function that throws rejects the request, as if no answer had
 * come.
 */
const apiRequest = vi.fn(async ({ method, url }: ApiProxyRequest) => {
  // Cuts everything up to "/organizations" and drops the query: the members of "a" become
  // "/a/members", and the list becomes an empty path, hence the key "GET " with its trailing
  // space.
  const path = new URL(url, "http://server").pathname.replace(/^.*\/organizations/, "");
  const data = await answers[`${method} ${path}`]?.();
  if (data === undefined) return { status: 500, headers: {}, data: { success: false, message: "down" } };
  return {
    status: method === "POST" && path.endsWith("members") ? 201 : 200,
    headers: {},
    data: { success: true, data },
  };
});
/**
 * An answer that stays open until the test resolves it, for looking at the state in between or for
 * letting answers arrive in the wrong order.
 */
const held = () => Promise.withResolvers<unknown>();
const setActiveSpace = vi.fn(async () => ({ success: true }));
const announced: (string | null)[] = [];

const state = () => useOrganizationStore.getState();
/**
 * In this order: selected id, own role, number of members, id of the switch under way, and whether
 * it is loading.
 */
const shown = () => {
  const { selectedOrganization, currentUserRole, members, pendingOrganizationId, isLoading } = state();
  return [selectedOrganization?.id, currentUserRole, members.length, pendingOrganizationId, isLoading];
};
const select = (id: string) => state().selectOrganization(normalizeOrganization(organization(id)));

// The order matters: host, user and answers must be in place before the list is loaded, and the
// list before "home" is selected.
beforeEach(async () => {
  vi.useFakeTimers();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  window.Norvane = { apiRequest, space: { setActive: setActiveSpace } };
  // A resolver set by an earlier test would otherwise go on deciding when a switch is complete.
  setCurrentSpaceOrganizationIdResolver(() => null);
  fillAccountsPort({ userId: () => "me" });
  const all = ["home", "a", "b"];
  answers = {
    "GET ": () => ({
      organizations: [
        organization("home", { type: "personal", owner_id: "me" }),
        organization("a"),
        organization("b"),
      ],
      total: 3,
    }),
  };
  // "me" owns only "home", yet each member list calls "me" an admin. In "home" the ownership wins,
  // so the role there is "owner"; in "a" and "b" it is "admin".
  for (const id of all) {
    answers[`GET /${id}`] = () => organization(id, id === "home" ? { type: "personal", owner_id: "me" } : {});
    answers[`GET /${id}/members`] = () => ({
      members: [member("me", "admin"), member("boss", "owner")],
      total: 2,
    });
  }
  state().clearAll();
  // clearAll keeps this id on purpose, so it has to be emptied separately.
  useOrganizationStore.setState({ lastOpenedOrganizationId: null });
  await state().loadOrganizations();
  await select("home");
  // Without this "home" would still count as a switch under way, and pendingOrganizationId would
  // not start as null.
  state().completeOrganizationContextSwitch("home");
  // Emptied last, because the preparation itself announces selections and sends requests.
  announced.length = 0;
  apiRequest.mockClear();
  setActiveSpace.mockClear();
});
// Registered once for all tests; beforeEach empties the array that it fills.
onOrganizationSelected((organizationId) => announced.push(organizationId));
afterEach(() => {
  state().clearAll();
  vi.useRealTimers();
  delete window.Norvane;
});

test.each([
  [{ id: " " }, null],
  [["a"], null],
  [
    { id: " a ", name: " ", is_default: true },
    { id: "a", name: "Untitled Organization", type: "personal" },
  ],
  [
    { id: "a", name: "A", settings: [], description: " ", type: "team" },
    { name: "A", type: "team" },
  ],
])("reads a server's record %j", (record, expected) => {
  // A blank id or an array gives null. Otherwise the id is trimmed, a blank name gets the
  // fallback, and is_default makes an organisation personal even without a type.
  const organization = normalizeOrganization(record);
  if (expected) expect(organization).toMatchObject(expected);
  else expect(organization).toBeNull();
  // Settings that are an array are left out altogether; for a null result the empty object keeps
  // this check valid.
  expect(organization ?? {}).not.toHaveProperty("settings");
});

// The waits double: 2, 4 and 8 seconds after the failure before. With the first try that makes
// four requests.
test("a list that doesn't load is tried three more times, and a success starts the count anew", async () => {
  const load = answers["GET "]!;
  answers["GET "] = () => undefined;
  await state().loadOrganizations();
  for (const delay of [2_000, 4_000, 8_000]) {
    const before = apiRequest.mock.calls.length;
    // One millisecond before the delay ends nothing may have been sent; the next millisecond must
    // send exactly one request.
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(apiRequest).toHaveBeenCalledTimes(before);
    await vi.advanceTimersByTimeAsync(1);
    expect(apiRequest).toHaveBeenCalledTimes(before + 1);
  }
  // Runs whatever is still scheduled, which shows that no fifth try follows.
  await vi.runAllTimersAsync();
  expect(apiRequest).toHaveBeenCalledTimes(4);
  // The count is of failures, the first one included, so it ends at 4. The list loaded earlier
  // stays in place.
  expect(state()).toMatchObject({ loadRetryCount: 4, lastLoadError: "down" });
  expect(state().organizations).toHaveLength(3);

  answers["GET "] = load;
  await state().loadOrganizations();
  expect(state()).toMatchObject({ loadRetryCount: 0, lastLoadError: null, error: null });
});

test("a switch shows at once, and counts as under way until the spaces have followed", async () => {
  // Not awaited, so the next lines see the state before the server has answered: the new id is
  // there, while role and members of the old organisation are already gone.
  const switching = select("a");
  expect(shown()).toEqual(["a", null, 0, "a", true]);
  expect(accounts().organizationId()).toBe("a");
  await switching;
  // The server's answer ends the loading but not the switch: the pending id stays until a space of
  // "a" is current.
  expect(shown()).toEqual(["a", "admin", 2, "a", false]);
  expect(setActiveSpace.mock.calls).toEqual([[null, "a", null]]);
  expect(announced).toEqual(["a"]);

  // The space that is current still belongs to "home", so being told of "a" isn't enough; only
  // when the resolver agrees is the pending id cleared.
  setCurrentSpaceOrganizationIdResolver(() => "home");
  accounts().spaceSelected("a");
  expect(state().pendingOrganizationId).toBe("a");
  setCurrentSpaceOrganizationIdResolver(() => "a");
  accounts().spaceSelected("a");
  expect(state().pendingOrganizationId).toBeNull();

  // Selecting again what is selected and settled must cost no request.
  apiRequest.mockClear();
  await select("a");
  expect(apiRequest).not.toHaveBeenCalled();
});

// The way back leads to "home", the last organisation that was confirmed, and not to "a", whose
// answer was still open when it was overtaken. "unlisted" covers an id that the loaded list
// doesn't contain.
test.each(["b", "unlisted"])("overtaken by %s, which fails, a switch leads back to its start", async (id) => {
  const a = held();
  answers["GET /a"] = () => a.promise;
  answers[`GET /${id}`] = () => undefined;
  const first = select("a");
  await select(id);
  // The pending id is "home" and not null, since the spaces have to follow the way back as well.
  expect(shown()).toEqual(["home", "owner", 2, "home", false]);
  expect(state()).toMatchObject({ error: "down", lastOpenedOrganizationId: "home" });
  expect(announced).toEqual(["home"]);

  // The overtaken answer arrives last and is a success, yet it must not pull the selection away
  // from "home".
  a.resolve(organization("a"));
  await first;
  expect(shown()[0]).toBe("home");
});

// Here both switches succeed, but the answers come in reverse order: the last choice counts, not
// the last answer.
test("the slower answer of an earlier switch changes nothing", async () => {
  const a = held();
  answers["GET /a"] = () => a.promise;
  const first = select("a");
  await select("b");
  a.resolve(organization("a"));
  await first;
  expect(shown()).toEqual(["b", "admin", 2, "b", false]);
});

test("nothing that was asked for the last user arrives at the next", async () => {
  const [list, detail, members] = [held(), held(), held()];
  answers["GET "] = () => list.promise;
  answers["GET /a"] = () => detail.promise;
  answers["GET /home/members"] = () => members.promise;
  // The list, the members and a switch are all under way when the logout empties the store; their
  // answers are released only afterwards.
  const running = [state().loadOrganizations(), state().loadMembers("home"), select("a")];
  await runAllResetActions("logout");
  list.resolve({ organizations: [organization("a")], total: 1 });
  detail.resolve(organization("a"));
  members.resolve({ members: [member("me", "admin")], total: 1 });
  await Promise.all(running);
  expect(state()).toMatchObject({
    organizations: [],
    selectedOrganization: null,
    members: [],
    isLoading: false,
  });
  // The switch to "a" had begun before the logout, and clearAll carries this id over.
  expect(state().lastOpenedOrganizationId).toBe("a");
});

test("leaving the organisation one is in leads home; a deleted one that isn't selected leaves no trace", async () => {
  await select("a");
  answers["DELETE /b"] = () => ({});
  answers["POST /a/leave"] = () => ({});
  await state().deleteOrganization("b");
  expect(shown()[0]).toBe("a");
  await state().leaveOrganization("a");
  // The way home may still be under way when leaving has resolved, so the state is polled.
  await vi.waitFor(() => expect(shown()).toEqual(["home", "owner", 2, "home", false]));
  expect(state().organizations.map(({ id }) => id)).toEqual(["home"]);
});

// Walks through findMadeUnanswered twice: first the list fails too, so the creation is reported as
// failed, but the organisations known before are remembered for this user and name. At the second
// try the list shows one that wasn't among them.
test("an organisation that was made although the answer got lost counts as made, at the latest at the next try", async () => {
  const create = () => state().createOrganization({ name: "New" });
  answers["POST "] = () => {
    throw new Error("socket hang up");
  };
  const list = answers["GET "]!;
  answers["GET "] = () => undefined;
  // Status 0 stands for a request without an answer; a refusal by the server would carry its own
  // status and not be remembered.
  await expect(create()).rejects.toMatchObject({ status: 0 });

  // Name, owner and an id not known before must all fit for it to count as the one that was made.
  const made = organization("new", { name: "New", owner_id: "me" });
  answers["GET "] = async () => {
    const { organizations } = (await list()) as { organizations: object[] };
    return { organizations: [...organizations, made], total: 4 };
  };
  answers["GET /new"] = () => made;
  answers["GET /new/members"] = () => ({ members: [member("me", "owner")], total: 1 });
  // The POST still gets no answer here: the success comes from the list alone.
  expect((await create()).id).toBe("new");
  expect(shown().slice(0, 2)).toEqual(["new", "owner"]);
});

test("handing an organisation over changes both people's roles, one change at a time", async () => {
  await select("home");
  const transfer = held();
  answers["POST /home/transfer"] = () => transfer.promise;
  const handingOver = state().transferOwnership("home", "boss");
  // The second call is turned down while the first is open, without waiting for the server.
  await expect(state().transferOwnership("home", "boss")).rejects.toThrow("already in progress");
  transfer.resolve({});
  await handingOver;
  expect(state().currentUserRole).toBe("editor");
  expect(state().selectedOrganization?.owner_id).toBe("boss");
  // "me" comes first in the list: the former owner becomes an editor, and "boss" takes over as
  // owner.
  expect(state().members.map(({ role }) => role)).toEqual(["editor", "owner"]);
});

test("a role that was refused comes back, but not into another organisation's list", async () => {
  const update = held();
  answers["PUT /home/members/boss"] = () => update.promise;
  const changing = state().updateMemberRole("home", "boss", "viewer");
  // Shown before the server has agreed; "boss" is the second entry of the list.
  expect(state().members[1]?.role).toBe("viewer");
  await select("a");
  // Undefined makes the server refuse with "down", at a time when the members of "a" are on show.
  update.resolve(undefined);
  await expect(changing).rejects.toThrow("down");
  expect(state().members[1]?.role).toBe("owner");
});

// No answer is set for the removal, so it fails with "down" in each case, and the member list
// asked for afterwards decides. Only a list without the member turns the failure into a success;
// if the list fails too, the member is put back.
test.each([
  ["is gone after all", () => ({ members: [member("me", "admin")] }), true, 1],
  ["is still there", () => ({ members: [member("me", "admin"), member("boss", "owner")] }), false, 2],
  ["can't be asked for", () => undefined, false, 2],
])("a member whose removal failed and who %s", async (_case, list, works, left) => {
  answers["GET /home/members"] = list;
  const removing = state().removeMember("home", "boss");
  // The member disappears at once, before the outcome is known.
  expect(state().members).toHaveLength(1);
  await (works ? removing : expect(removing).rejects.toThrow("down"));
  expect(state().members).toHaveLength(left);
});

const record = () => JSON.parse(localStorage.getItem(PERSIST_KEYS.organization)!);

test("who joined and which role one got while the connection was gone shows once it is back", async () => {
  await select("a");
  answers["GET /a/members"] = () => ({
    members: [member("me", "viewer"), member("boss", "owner"), member("new", "editor")],
    total: 3,
  });
  // Runs the action for a regained connection of the organisation store alone, for organisation
  // "a".
  await runResetActions("reconnected", "a", ["organization"]);
  expect(shown().slice(0, 3)).toEqual(["a", "viewer", 3]);
});

test("another window's switch is followed with one's own eyes, and not told back", async () => {
  const setSelected = vi.fn(async () => undefined);
  // Replaced by the listener that followOtherWindows registers, so calling it plays the part of
  // another window.
  let tell = (_organizationId: string) => {};
  const onSelected = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  // Must be in place before followOtherWindows runs, since that is when the listener is handed
  // over.
  window.Norvane = { apiRequest, organization: { setSelected, onSelected } };
  followOtherWindows(useOrganizationStore.getState);

  await select("a");
  expect(setSelected.mock.calls).toEqual([["a"]]);
  tell("b");
  await vi.waitFor(() => expect(shown()).toEqual(["b", "admin", 2, "b", false]));
  // This id has no answer, so it can't be entered, and the window stays in "b".
  tell("unknown");
  await vi.runAllTimersAsync();
  expect(shown()[0]).toBe("b");
  // The one call is from this window's own switch to "a"; telling a followed switch back could
  // send windows round in circles.
  expect(setSelected).toHaveBeenCalledOnce();
});

test("the end of an account leaves only the way back", async () => {
  await select("b");
  await runAllResetActions("logout");
  expect(record()).toEqual({
    state: {
      organizations: [],
      selectedOrganization: null,
      lastOpenedOrganizationId: "b",
      currentUserRole: null,
    },
    version: 2,
  });
  // The reset empties the stored record but doesn't end the storing: the next loaded list is
  // written again.
  await state().loadOrganizations();
  expect(record().state.organizations).toHaveLength(3);
});
