/*
 * Tests the lightbox store, the reading of message blocks into things to look at, and the opening
 * of links. The store tests work on a fresh store before each test, whose lookup knows one
 * conversation; the link test uses the store that the app shares. Blocks are checked from a table,
 * each read as block 3 of message m.
 */
import { beforeEach, expect, test } from "vitest";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { tryOpenPreviewableDirectUrl } from "../openPreview.ts";
import {
  createResourceLightboxStore,
  type LightboxResource,
  useResourceLightboxStore,
} from "../useResourceLightboxStore.ts";
import { lightboxResourceFromBlock } from "./messageResources.ts";

const item = (id: string, sourceMessageId = id): LightboxResource => ({
  id,
  kind: "image",
  url: `https://a.example/${id}.png`,
  name: id,
  sourceMessageId,
});
const picture = (file_id: string) => ({
  type: "image",
  filename: `${file_id}.png`,
  mime_type: "image/png",
  size: 1,
  file_id,
  url: `https://a.example/${file_id}`,
});
const message = (id: string, rest: Partial<ChatMessage>): ChatMessage => ({
  id,
  role: "user",
  created_at: "",
  ...rest,
});

/**
 * Together these give three things in the order att:one, att:two, last:blk:0. The message in the
 * middle gives none, so the gallery has to skip it.
 */
const messages = [
  message("first", { attachments_json: [picture("one"), picture("two")] }),
  message("words", { content_blocks_json: [{ type: "text", text: "Look" }] }),
  message("last", { content_blocks_json: [{ type: "image", url: "https://a.example/three" }] }),
];
/**
 * Any other session id finds no messages, as for a conversation that isn't loaded.
 */
const createStore = () =>
  createResourceLightboxStore((sessionId) => (sessionId === "session" ? messages : undefined));
let store = createStore();
/**
 * Read anew at each call, because the store replaces its state. Undefined when nothing is open.
 */
const shown = () => store.getState().resources[store.getState().currentIndex]?.id;

beforeEach(() => {
  store = createStore();
});

test("a picture of a message opens among all of its conversation", () => {
  const { openFromMessage, next, prev, goTo } = store.getState();
  expect(openFromMessage("session", "first", { url: "https://a.example/two" })).toBe(true);
  expect([shown(), store.getState().resources.length]).toEqual(["att:two", 3]);
  next();
  expect(shown()).toBe("last:blk:0");
  // From the last of three the way leads round to the first, and back again with prev.
  next();
  expect(shown()).toBe("att:one");
  prev();
  expect(shown()).toBe("last:blk:0");
  // A jump is held within the list and doesn't go round: -4 gives index 0, whereas counting round
  // three things would give index 2.
  goTo(-4);
  expect(shown()).toBe("att:one");
  // An id that isn't found still opens the gallery, at the message's own first thing.
  expect(openFromMessage("session", "last", { resourceId: "unknown" })).toBe(true);
  expect(shown()).toBe("last:blk:0");
});

test("a message with nothing to see, an unknown one and an empty list open nothing", () => {
  const { open, openFromMessage } = store.getState();
  const before = store.getState();
  expect(openFromMessage("session", "words")).toBe(false);
  expect(openFromMessage("elsewhere", "first")).toBe(false);
  expect(open([])).toBe(false);
  // The very same object, so not even an equal state was set and no subscriber was woken.
  expect(store.getState()).toBe(before);
});

test("answers for an earlier opening change nothing", () => {
  const { open, close, patchResourceUrl, removeResource, replaceResources } = store.getState();
  open([item("a"), item("b")]);
  // Taken before closing, so that it belongs to the first opening when the late answers below
  // arrive. The second opening holds the same ids, so only the generation can tell the two apart.
  const { generation } = store.getState();
  close();
  // A start beyond the end is held at the last thing, here index 1.
  open([item("a"), item("b")], 5);
  expect(shown()).toBe("b");
  const before = store.getState();
  patchResourceUrl("a", "https://a.example/new", generation);
  removeResource("a", generation);
  replaceResources([item("c")], generation);
  expect(store.getState()).toBe(before);

  patchResourceUrl("a", "https://a.example/new", before.generation);
  expect(store.getState().resources[0]).toMatchObject({ url: "https://a.example/new" });
  // The shown thing is followed by its id, not by its place: b moves from index 1 to 2 and still
  // shows. Removing a then brings it back to 1.
  replaceResources([item("z"), item("a"), item("b")], before.generation);
  expect(shown()).toBe("b");
  removeResource("a", before.generation);
  expect([shown(), store.getState().resources.length]).toEqual(["b", 2]);
});

test("the only message of a gallery stays in it", () => {
  store.getState().open([item("a", "m"), item("b", "m")]);
  // The id given is the message's, from which both things come. Removing them would leave an empty
  // gallery.
  store.getState().removeResource("m", store.getState().generation);
  expect(store.getState().resources).toHaveLength(2);
});

test("a link to a file shows it alone, one to a page is left to the browser", () => {
  const shownNow = () => useResourceLightboxStore.getState();
  expect(tryOpenPreviewableDirectUrl("https://a.example/docs")).toBe(false);
  expect(shownNow().isOpen).toBe(false);
  // The spaces around the address and the query after the ending don't hide the kind, and the name
  // is decoded from J%C3%A4nner.
  expect(tryOpenPreviewableDirectUrl(" https://a.example/J%C3%A4nner.pdf?a=1 ")).toBe(true);
  expect(shownNow()).toMatchObject({ showNavMeta: false, resources: [{ kind: "pdf", name: "Jänner.pdf" }] });
});

const widget = { type: "norvane_rich_content", kind: "widget", summary: "Sales" };
// Undefined stands for a block with nothing to look at. Otherwise only the fields named in the row
// are compared.
test.each<[object, object | undefined]>([
  [{ type: "text", text: "a" }, undefined],
  [{ type: "image" }, undefined],
  [
    { type: "image", source: { type: "base64", media_type: "image/gif", data: "R0" } },
    { id: "m:blk:3", kind: "image", url: "data:image/gif;base64,R0", name: "image" },
  ],
  [
    { type: "video", url: "https://a.example/x/talk.mp4?a=1" },
    { id: "m:blk:3", kind: "video", name: "talk.mp4" },
  ],
  [
    { type: "file", url: "/a", filename: "a.zip" },
    { id: "m:blk:3", kind: "file", name: "a.zip" },
  ],
  [
    {
      type: "norvane_rich_content",
      kind: "file",
      summary: "Prices",
      payload: { url: "/a", mime_type: "text/csv" },
    },
    { id: "m:rich:3", kind: "csv", name: "Prices" },
  ],
  [{ ...widget, payload: { widget_id: "pending:1", code: "<svg/>" } }, undefined],
  [{ ...widget, payload: { widget_id: "w", format: "mermaid", code: "graph TD" } }, undefined],
  [
    { ...widget, payload: { widget_id: "w", format: "mermaid", code: "\n<svg/>" } },
    { id: "m:widget:w", kind: "widget", url: "", name: "Sales", format: "mermaid", code: "\n<svg/>" },
  ],
  [
    { ...widget, payload: { widget_id: "w", format: "odd", image_url: "/w.png" } },
    { url: "/w.png", imageUrl: "/w.png", format: "svg" },
  ],
])("%j is to be seen as %j", (block, expected) => {
  const resource = lightboxResourceFromBlock(block, "m", 3);
  if (expected) expect(resource).toMatchObject({ ...expected, sourceMessageId: "m" });
  else expect(resource).toBeUndefined();
});
