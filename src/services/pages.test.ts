/*
 * Drives the page list against a server that holds each request until a test releases it.
 * Subscribing sends the first request, and settling answers or fails the waiting ones in turn
 * until no more follow. In between, a test can change the server's length or the part in sight.
 */
import { expect, test, vi } from "vitest";
import { createPages } from "./pages.ts";

/** A server whose answers come when the test says so. */
function createServer(length: number) {
  const server = { length, waiting: [] as { page: number; answer(): void; fail(): void }[] };
  const load = (page: number) =>
    new Promise<{ items: string[]; total: number }>((resolve, reject) => {
      // Rows are built when the answer is released, not when the page is asked for, so they show
      // the length of that moment.
      const answer = () => {
        // With 25 items, page 3 gets 5 and page 4 gets none.
        const left = Math.max(0, Math.min(10, server.length - (page - 1) * 10));
        const items = Array.from({ length: left }, (_, at) => `${(page - 1) * 10 + at} of ${server.length}`);
        resolve({ items, total: server.length });
      };
      server.waiting.push({ page, answer, fail: () => reject(new Error("gone")) });
    });
  const pages = createPages({ load, pageSize: 10 });
  pages.subscribe(() => undefined);
  const settle = async (how: "answer" | "fail" = "answer") => {
    while (server.waiting.length > 0) {
      server.waiting.shift()![how]();
      await vi.waitFor(() => undefined);
      // Lets the list take in the answer and ask for more before the loop looks again.
      await new Promise((done) => setTimeout(done));
    }
  };
  return { server, pages, settle };
}

test("asks for what is in sight, and not for all that somebody has scrolled past", async () => {
  const { server, pages, settle } = createServer(1_000);
  expect(pages.list().total).toBeUndefined();
  await settle();
  expect([pages.list().total, pages.list().itemAt(3)]).toEqual([1_000, "3 of 1000"]);

  for (let place = 0; place < 900; place += 30) pages.see(place, place + 12);
  // Pages 2 and 4 fill the limit of two requests; the later steps only move the sight.
  expect(server.waiting).toHaveLength(2);
  await settle();
  const { itemAt } = pages.list();
  expect([itemAt(870), itemAt(882), itemAt(500)]).toEqual(["870 of 1000", "882 of 1000", undefined]);
});

test("after a change the old rows stay until the new ones have come, also in a list that has become shorter", async () => {
  const { server, pages, settle } = createServer(25);
  pages.see(0, 24);
  await settle();
  server.length = 12;
  pages.readAgain();
  expect(pages.list().itemAt(1)).toBe("1 of 25");
  await settle();
  const { total, itemAt } = pages.list();
  expect([total, itemAt(1), itemAt(11), itemAt(12)]).toEqual([12, "1 of 12", "11 of 12", undefined]);
});

test("an answer from before a change doesn't count as the last word", async () => {
  const { server, pages, settle } = createServer(5);
  const [early] = server.waiting.splice(0);
  early!.answer();
  server.length = 6;
  // The early answer isn't taken in yet, so its page still counts as asked for and no second
  // request goes out here.
  pages.readAgain();
  await settle();
  // Nothing was waiting above. By the end of this turn the old answer is shown but not marked
  // fresh, so its page is asked for again.
  await new Promise((done) => setTimeout(done));
  await settle();
  expect(pages.list().total).toBe(6);
});

test("a page that fails is asked for again only when somebody wants that", async () => {
  const { server, pages, settle } = createServer(5);
  await settle("fail");
  expect(pages.list().error).toBeInstanceOf(Error);
  // Clears the mark of failure that kept the page from being asked for.
  pages.readAgain();
  await settle();
  expect([pages.list().error, pages.list().total]).toEqual([undefined, 5]);
  expect(server.waiting).toEqual([]);
});

test("reads any part as a whole", async () => {
  const { pages, settle } = createServer(35);
  await settle();
  const reading = pages.read(8, 100);
  const isRead = vi.fn();
  void reading.then(isRead);
  while (isRead.mock.calls.length === 0) {
    await settle();
    await new Promise((done) => setTimeout(done));
  }
  const items = await reading;
  // Two rows come from page 1, ten each from pages 2 and 3, five from page 4; the empty page 5
  // ends the reading.
  expect([items.length, items[0], items.at(-1)]).toEqual([27, "8 of 35", "34 of 35"]);
});
