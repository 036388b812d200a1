import { afterEach, beforeEach, expect, it } from "vitest";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let organization_id: string;

beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organization_id] = [team.owner, team.id];
});
afterEach(() => backend.close());

it("makes a deck with one empty page, for those alone who may read it", async () => {
  const body = { organization_id, name: "Plans" };
  const { data: made } = await backend.request<SlideProject>("POST", SLIDE.CREATE, {
    body,
    token: ann.token,
  });
  const read = (token: string, path: string = SLIDE.DETAIL(made!.id)) =>
    backend.request<SlideProject>("GET", path, { token });

  const { data } = await read(ann.token);
  expect(data).toMatchObject({
    name: "Plans",
    preset: "16:9",
    canvas_width: 1280,
    page_count: 1,
    role: "manager",
  });
  expect(data?.pages?.[0]?.elements).toEqual([]);
  expect((await read(ann.token, SLIDE.DETAIL(made!.id).replace(/\/$/, ""))).data).toEqual(data);
  const stranger = (await backend.createTeam()).owner;
  expect((await read(stranger.token)).status).toBe(404);
});
