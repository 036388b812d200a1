/*
 * Drives decks through the backend's HTTP requests and reads them back by further requests, so
 * that saving, versions, search and file ownership are checked by their effects. Before each test
 * a backend and a team are set up, and the small helpers send requests as that team's owner unless
 * told otherwise. A test typically creates a deck, changes it through one or more routes and then
 * compares what the detail route returns. Two tests also write straight into the shared document,
 * the way an open window does, to reach states that the requests alone don't give.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { FTS, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import { withQuery } from "#protocol/api/path.ts";
import { CONTEXT_ITEM, type ContextItem } from "#protocol/api/resource.ts";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { VERSION, type VersionPage, type VersionPreviewData } from "#protocol/api/version.ts";
import { sharedName } from "#protocol/collab.ts";
import { editSlideDocument, replaceAddress } from "#protocol/slides/document.ts";
import { projectElementToSlideElement } from "#protocol/slides/records/elements.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let organization_id: string;

// A new backend for each test keeps decks, versions and search results of one test out of the
// next.
beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organization_id] = [team.owner, team.id];
});
afterEach(() => backend.close());

/**
 * The default token is worked out at each call, so it belongs to the owner made for the current
 * test. To ask as somebody else without a body, pass undefined in its place.
 */
const ask = <Data>(method: string, path: string, body?: object, token = ann.token) =>
  backend.request<Data>(method, path, { token, body });
/**
 * The content goes into the paragraph unescaped, so a test can hand over entities and tags as well
 * as plain words.
 */
const words = (id: string, content: string) => ({ id, type: "text", content: `<p>${content}</p>` });
const page = (id: string, ...elements: object[]) => ({ id, elements });

async function create(...pages: object[]): Promise<SlideProject> {
  // Without arguments the body has no pages field at all, not an empty list: spreading false adds
  // nothing. The backend then makes the first page itself.
  const body = { organization_id, name: "Plans", ...(pages.length > 0 && { pages }) };
  return (await ask<SlideProject>("POST", SLIDE.CREATE, body)).data!;
}
const read = async (id: string) => (await ask<SlideProject>("GET", SLIDE.DETAIL(id))).data!;

it("makes a deck with one empty page, for those alone who may read it", async () => {
  const made = await create();
  const data = await read(made.id);
  expect(data).toMatchObject({ name: "Plans", preset: "16:9", canvas_width: 1280, page_count: 1 });
  expect(data.role).toBe("manager");
  expect(data.pages?.[0]?.elements).toEqual([]);
  // The address must lead to the same deck when the slash at its end is missing.
  expect((await ask("GET", SLIDE.DETAIL(made.id).replace(/\/$/, ""))).data).toEqual(data);
  const stranger = (await backend.createTeam()).owner;
  // The answer is 404, not 403, so it doesn't tell a stranger that the deck exists.
  expect((await ask("GET", SLIDE.DETAIL(made.id), undefined, stranger.token)).status).toBe(404);
});

// The first case has no text, so only the reader's language can decide. In the second the kana の
// marks the text as Japanese although the language is German. In the third 骨 is used in both
// Chinese and Japanese, and the font expected is the one that fits the language.
it.each([
  ["ja-JP", [], "Yu Gothic"],
  ["de-DE", [page("p", words("w", "骨のある企画"))], "Yu Gothic"],
  ["zh-CN", [page("p", words("w", "骨"))], "Microsoft YaHei"],
])("gives a new deck a font for its readers: %s, %j", async (language, pages, fontName) => {
  // Calls the backend directly because the helper can't pass headers.
  const made = await backend.request<SlideProject>("POST", SLIDE.CREATE, {
    token: ann.token,
    body: { organization_id, name: "Plans", pages },
    headers: { "Accept-Language": language },
  });
  expect(made.data!.theme).toMatchObject({ fontName });
});

it("saves the pages that a window has changed, unless somebody else has written since it read them", async () => {
  const { id, version } = await create(page("one", words("a", "Sea")), page("two", words("b", "Land")));
  const save = (body: object) => ask<{ version: number }>("POST", SLIDE.SAVE_CHANGED_PAGES(id), body);
  const changed_pages = { one: page("one", words("a", "Lake")), three: page("three") };
  // Page two appears only in the order, which is enough to keep it as it was; page three is new.
  // The deck must follow the order given here, not that of the changed pages.
  const saved = await save({ base_version: version, changed_pages, page_order: ["two", "three", "one"] });
  expect(saved.data!.version).toBeGreaterThan(version);
  expect((await read(id)).pages).toMatchObject([
    { id: "two" },
    { id: "three" },
    { id: "one", elements: [{ content: "<p>Lake</p>" }] },
  ]);

  // This still names the version from before the first save, so it is refused, although that save
  // left the content of page two alone: the check is on the whole deck. The same deletion is then
  // sent with the current version.
  const late = await save({ base_version: version, changed_pages: {}, deleted_page_ids: ["two"] });
  expect(late).toMatchObject({ status: 409, code: "VERSION_CONFLICT" });
  const { version: now } = saved.data!;
  await save({ base_version: now, changed_pages: {}, deleted_page_ids: ["two"] });
  // Saving all pages needs no base version and replaces the whole list: page three isn't sent, so
  // it goes.
  const all = await ask("POST", SLIDE.SAVE_ALL_PAGES(id), { pages: [page("one"), page("new")] });
  expect(all.status).toBe(200);
  expect((await read(id)).pages!.map((each) => each.id)).toEqual(["one", "new"]);
});

it("keeps name, theme and fonts, and refuses names and decks that nobody could use", async () => {
  const { id } = await create();
  const update = (body: object) => ask<SlideProject>("PUT", SLIDE.UPDATE(id), body);
  const font = { name: "Harbour", style: "bold", format: "woff2", data_base64: "AAEC" };
  await update({ name: " Spring ", theme: { fontColor: "#111111" }, embedded_fonts: [font] });
  // Only the theme fonts are sent here, yet the answer still has the name, theme and font of the
  // update before: fields left out stay as they are. The name has lost its outer spaces, and the
  // font's bytes have given way to an address.
  const { data } = await update({ theme_fonts: { major_latin: "Harbour" } });
  expect(data).toMatchObject({
    name: "Spring",
    theme: { fontColor: "#111111" },
    theme_fonts: { major_latin: "Harbour" },
    embedded_fonts: [{ name: "Harbour", data_base64: "", oss_url: expect.stringContaining("http") }],
  });
  expect(data!.pages).toBeUndefined();

  // A name of spaces has nothing left once trimmed, and 201 characters are too many; both get the
  // same code.
  for (const name of [" ", "x".repeat(201)])
    expect(await update({ name })).toMatchObject({ status: 422, code: "NAME_REJECTED" });
  const elements = Array.from({ length: 1001 }, (_, at) => words(`e${at}`, "x"));
  expect(await ask("POST", SLIDE.SAVE_ALL_PAGES(id), { pages: [page("one", ...elements)] })).toMatchObject({
    status: 413,
    code: "SLIDES_TOO_LARGE",
  });
  expect((await read(id)).page_count).toBe(1);
});

it("brings back what a deck was, and keeps pages that found no place", async () => {
  const { id, version } = await create(page("one", words("a", "Sea")), page("two", words("b", "Land")));
  const keep = () => ask("POST", VERSION.KEEP, { resource_type: "kivslide", resource_id: id });
  const list = async () =>
    (await ask<VersionPage>("GET", `${VERSION.LIST}?resource_type=kivslide&resource_id=${id}`)).data!
      .versions;
  await keep();
  await ask("POST", SLIDE.SAVE_ALL_PAGES(id), { pages: [page("one", words("a", "Lake"))] });
  await keep();
  // The list begins with the newest version, so the second entry is the one with Sea and Land.
  const [, first] = await list();
  const { data: preview } = await ask<VersionPreviewData>("GET", VERSION.PREVIEW(first!.id));
  expect(preview).toMatchObject({
    type: "slide",
    page_count: 2,
    canvas_width: 1280,
    pages: [{}, { id: "two" }],
  });
  await ask("POST", VERSION.RESTORE(first!.id));
  expect((await read(id)).pages).toMatchObject([
    { id: "one", elements: [{ content: "<p>Sea</p>" }] },
    { id: "two" },
  ]);

  // it shows pictures that were still on their way then
  const [waiting, arrived] = ["local:1", "1"].map((file) => `norvane-file://asset/${file}`);
  // The version is kept while the picture still has its waiting address. The address is replaced
  // afterwards, in the shared document alone, and the older version must show the new one too.
  await ask("POST", SLIDE.SAVE_ALL_PAGES(id), {
    pages: [page("one", { id: "p", type: "image", src: waiting }), page("two", words("b", "Land"))],
  });
  await keep();
  await backend.collaboration
    .documents("slide")
    .change(sharedName(organization_id, "slide", id), (document) =>
      replaceAddress(document, waiting!, arrived!),
    );
  const [withPicture] = await list();
  expect((await ask<VersionPreviewData>("GET", VERSION.PREVIEW(withPicture!.id))).data).toMatchObject({
    pages: [{ elements: [{ src: arrived }] }, {}],
  });
  expect((await read(id)).pages![0]!.elements).toMatchObject([{ src: arrived }]);

  const lost = [page("two", words("b", "Island"))];
  // The draft's page bears the id of a page that the deck still has. Restoring a draft adds its
  // page as a third one, where restoring an ordinary version puts the deck back to what it was.
  await ask("POST", SLIDE.KEEP_DRAFT(id), { base_version: null, pages: lost });
  const draft = (await list()).find(({ is_draft }) => is_draft);
  await ask("POST", VERSION.RESTORE(draft!.id));
  const { pages } = await read(id);
  expect(pages).toMatchObject([{}, { id: "two" }, { elements: [{ content: "<p>Island</p>" }] }]);
  expect((await read(id)).version).toBeGreaterThan(version);
});

it("a table that has grown beyond its room may be changed and brought back, but grows no further", async () => {
  const { id } = await create(page("one", words("a", "Sea")));
  const table = (rows: number) => {
    const data = Array.from({ length: rows }, () => Array.from({ length: 20 }, () => "x"));
    return { id: "t", type: "table", data };
  };
  // as windows write
  await backend.collaboration
    .documents("slide")
    .change(sharedName(organization_id, "slide", id), (document) => {
      // With 21 rows of 20 cells the table has 420 cells. It is put in through the shared document
      // because a request that makes a table grow this far is refused.
      const grown = projectElementToSlideElement(table(21))!;
      editSlideDocument(document).insertElement("one", grown, null);
    });
  const save = async (...elements: object[]) =>
    (await ask("POST", SLIDE.SAVE_ALL_PAGES(id), { pages: [page("one", ...elements)] })).status;
  // The saves run one after the other. The first leaves the table at 420 cells and adds a text,
  // which passes; the second would make it 440 and is refused, so the deck keeps the first.
  expect([await save(table(21), words("a", "Lake")), await save(table(22))]).toEqual([200, 413]);
  await ask("POST", VERSION.KEEP, { resource_type: "kivslide", resource_id: id });
  // Takes the table out, so that the restore has to bring an oversized table into a deck that no
  // longer has one.
  await save(words("a", "Sea"));
  const list = `${VERSION.LIST}?resource_type=kivslide&resource_id=${id}`;
  const [kept] = (await ask<VersionPage>("GET", list)).data!.versions;
  expect(await ask("POST", VERSION.RESTORE(kept!.id))).toMatchObject({ status: 200 });
  expect((await read(id)).pages![0]!.elements).toMatchObject([{ id: "t" }, { id: "a" }]);
});

it("is found by what stands on its pages, and bears the name that somebody gives it in a list", async () => {
  // The word searched for stands inside a tag and next to an entity, so the search has to work on
  // the text without its markup.
  const { id } = await create(page("one", words("a", "Sea &amp; <b>sand</b>")), page("two"));
  await ask<ContextItem>("PATCH", CONTEXT_ITEM.DETAIL(id), { title: "Holidays" });
  // Wait for the search to catch up with the deck and its new name before asking it.
  await backend.search.settled();
  const { data } = await ask<UnifiedSearchResponse>(
    "GET",
    withQuery(FTS.SEARCH, { q: "sand", organization_id }),
  );
  expect(data!.results).toMatchObject([{ id, title: "Holidays" }]);
  const { name, version } = await read(id);
  expect(name).toBe("Holidays");
  // the shared document has it as well: the next edit there doesn't bring the old one back
  await ask("PUT", SLIDE.UPDATE(id), { theme: { fontColor: "#222222" } });
  expect(await read(id)).toMatchObject({ name: "Holidays" });
  expect((await read(id)).version).toBeGreaterThan(version);
});

it("has pictures of its own, also those that were copied from another deck, but none that this person can't read", async () => {
  const file = { name: "sea.png", content_type: "image/png", content: Buffer.from("png"), organization_id };
  const { file_id } = await backend.storage.add({ ...file, user_id: ann.id });
  const picture = (id: string, fileId: string) => ({
    id,
    type: "image",
    src: `norvane-file://asset/${fileId}`,
  });
  const first = await create(page("one", picture("a", file_id)));
  // A file that belongs to no deck yet becomes the first deck's own under the same id.
  expect(Object.keys((await read(first.id)).assets)).toEqual([file_id]);

  const stranger = (await backend.createTeam()).owner;
  // The spread keeps Ann's organization here; only the user differs, and that alone must keep the
  // file from her.
  const foreign = await backend.storage.add({ ...file, user_id: stranger.id });
  const second = await create(page("one", picture("a", file_id), picture("b", foreign.file_id)));
  // The copy may arrive after the deck has been created, so this asks again until everything
  // matches. Before that there may be no asset, and the undefined id passes the first expectation;
  // the one on the page's elements then keeps the wait going. The stranger's picture keeps its old
  // address.
  await vi.waitFor(async () => {
    const { pages, assets } = await read(second.id);
    const [own] = Object.keys(assets);
    expect(own).not.toBe(file_id);
    expect(pages![0]!.elements).toMatchObject([picture("a", own!), picture("b", foreign.file_id)]);
  });
});
