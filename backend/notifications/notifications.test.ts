import { afterEach, beforeEach, expect, it } from "vitest";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { createPages } from "../resources/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeEach(async () => {
  backend = await startTestBackend();
});
afterEach(() => backend.close());

it("wait page by page for their reader alone, and go with what they tell of", async () => {
  const { id: organizationId, owner, add } = await backend.createTeam();
  const reader = await add("viewer");
  const pages = createPages(backend.resources, "kivdoc");
  for (const title of ["First", "Second", "Third"]) {
    const id = pages.add({ organization_id: organizationId, owner_id: owner.id, title });
    await backend.request("POST", RESOURCE_SHARING.INVITE("doc", id), {
      token: owner.token,
      body: { user_ids: [reader.id], permission: "viewer" },
    });
  }
  const list = async (query = {}, person: TestPerson = reader) => {
    const path = withQuery(NOTIFICATIONS.LIST, query);
    const { data } = await backend.request<NotificationList>("GET", path, { token: person.token });
    const titles = data!.notifications.map(({ metadata }) => metadata["resource_title"]);
    return { ids: data!.notifications.map(({ id }) => id), titles, unread: data!.unread_count };
  };
  const newest = await list({ limit: 2 });
  expect(newest).toMatchObject({ titles: ["Third", "Second"], unread: 3 });
  expect(await list({ before: newest.ids[1] })).toMatchObject({ titles: ["First"] });

  const read = (person: TestPerson, body: object) =>
    backend.request("POST", NOTIFICATIONS.READ, { token: person.token, body });
  await read(owner, { ids: newest.ids });
  expect((await read(reader, { ids: [newest.ids[0]] })).data).toEqual({ unread_count: 2 });
  await backend.crash();
  expect((await read(reader, {})).data).toEqual({ unread_count: 0 });

  await backend.request("POST", ORGANIZATION.LEAVE(organizationId), { token: reader.token });
  expect(await list()).toMatchObject({ titles: [undefined], unread: 1 });
});
