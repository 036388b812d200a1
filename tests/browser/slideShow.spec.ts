/*
 * Presents a small deck and checks how it is led, once in the window itself and once from a
 * separate speaker window. Each test creates the deck through the backend and opens it from the
 * drive before starting the show. Progress is read from the counter in the show's live region, and
 * the words on the slides tell which animation steps have run. Leaving with Escape has to clean up
 * as well: the wake lock is released in one test, the speaker window closes in the other.
 */
import type { Page } from "@playwright/test";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { expect, open, test } from "./demo.ts";
import type { Demo } from "../startDemo.ts";

test.use({ locale: "en-US", viewport: { width: 1440, height: 900 } });

const text = (id: string, content: string, y = 100) => ({
  id,
  type: "text",
  content: `<p>${content}</p>`,
  x: 100,
  y,
  width: 600,
  height: 80,
  defaultFontSize: 32,
});

/** Three pages and a hidden one; on the first, a sentence comes in with a click. */
async function openDeck(page: Page, demo: Demo) {
  const { person, workspace, norvane } = demo;
  const { organization_id } = workspace;
  // elId names the second text of the first page. With the click trigger it takes one step of the
  // show to bring that text in before the page can turn.
  const fade = { id: "fade", elId: "later", type: "in", effect: "fadeInUp", duration: 200, trigger: "click" };
  const film = { id: "film", type: "video", src: "", x: 800, y: 100, width: 320, height: 180 };
  // The order matters to the checks: the hidden page is second, so the one after it is still
  // counted as 3 of 4. The link there points to page 1, and its notes are the ones that the
  // speaker gets to read.
  const pages = [
    {
      id: "a",
      elements: [text("now", "We open in January"), text("later", "In Oslo", 300)],
      animations: [fade],
    },
    { id: "b", elements: [text("secret", "Not for everybody")], slide_type: "hidden" },
    {
      id: "c",
      notes: "Pause here",
      elements: [text("go", '<a href="#page-1">Once more</a>'), film],
      turningMode: "slideX",
    },
    { id: "d", elements: [text("end", "Your questions?")] },
  ];
  const body = { organization_id, name: "Launch", pages };
  await norvane.backend.request<SlideProject>("POST", SLIDE.CREATE, { token: person.token, body });
  await open(page, demo);
  await page.getByRole("button", { name: "Drive" }).click();
  await page.getByRole("row").filter({ hasText: "Launch" }).dblclick();
}

test("a deck is shown page by page, by keys, clicks and links, and Escape leads back to it", async ({
  page,
  demo,
}) => {
  await openDeck(page, demo);
  // Has to run before the show starts, as only requests made through the replaced function are
  // recorded. The handle points to the live array in the page, so locks added later are seen
  // through it.
  const awake = await page.evaluateHandle(() => {
    const locks = new Array<WakeLockSentinel>();
    // Bound to its object, since the browser refuses a request that is called without it.
    const request = navigator.wakeLock.request.bind(navigator.wakeLock);
    navigator.wakeLock.request = async (type) => {
      const lock = await request(type);
      locks.push(lock);
      return lock;
    };
    return locks;
  });
  // One lock that is not released is enough, so a show that asks more than once still passes.
  const isKeptOn = () => awake.evaluate((locks) => locks.some(({ released }) => !released));
  await page.getByRole("button", { name: "Present" }).first().click();
  await expect.poll(isKeptOn).toBe(true);
  const show = page.getByRole("dialog", { name: "Launch" });
  const at = show.locator("[aria-live]");
  const words = (content: string) =>
    show.locator(":not([inert]) > * [data-slideshow-element-id]", { hasText: content });
  await expect(words("We open in January")).toBeVisible();
  await expect(words("In Oslo")).toBeHidden();
  await page.keyboard.press("Space");
  await expect(words("In Oslo")).toBeVisible();
  await page.keyboard.press("ArrowLeft");
  await expect(words("In Oslo")).toBeHidden();

  // each press counts, however quickly they come; the hidden page is passed over
  for (const key of ["ArrowRight", "ArrowRight", "ArrowRight"]) await page.keyboard.press(key);
  await expect(at).toHaveText("3 / 4");
  // A click on the film belongs to the film and must not turn the page, unlike the click on an
  // empty place further down.
  await show.locator("video").last().click();
  await expect(at).toHaveText("3 / 4");
  // The link is followed instead of the click counting as a step forward.
  await show.getByRole("link", { name: "Once more" }).click();
  await expect(at).toHaveText("1 / 4");

  // End goes to the last page; the click after it leads past that page to the closing screen, and
  // one step back returns from there.
  await page.keyboard.press("End");
  await page.mouse.click(700, 600);
  await expect(show.getByText("End of Presentation")).toBeVisible();
  await page.keyboard.press("ArrowLeft");
  await expect(show.getByText("End of Presentation")).toBeHidden();
  await page.keyboard.press("Escape");
  await expect(show).toBeHidden();
  await expect.poll(isKeptOn).toBe(false);
  await expect(page.locator("[data-canvas-page]")).toContainText("We open in January");
});

test("the speaker reads the notes in a window of their own, and leads the show from there", async ({
  page,
  demo,
}) => {
  await openDeck(page, demo);
  // The first button with this name starts the show at once, while the last one opens a menu with
  // further ways to present.
  await page.getByRole("button", { name: "Present" }).last().click();
  const opening = page.waitForEvent("popup");
  await page.getByRole("menuitem", { name: "With speaker view" }).click();
  const speaker = await opening;
  const at = page.getByRole("dialog", { name: "Launch" }).locator("[aria-live]");
  // The show begins on the first page, which was created without notes.
  await expect(speaker.getByText("This slide has no notes")).toBeVisible();
  // who makes the window larger sees more, while the show itself rests
  await speaker.setViewportSize({ width: 1400, height: 800 });
  const shown = speaker.locator(".kivslide-speaker-page .kivslide-slide");
  await expect.poll(async () => (await shown.boundingBox())!.width).toBeGreaterThan(800);
  for (const key of ["Space", "Space", "Space"]) await speaker.keyboard.press(key);
  await expect(speaker.getByText("Pause here")).toBeVisible();
  await expect(at).toHaveText("3 / 4");
  await speaker.getByRole("button", { name: "Previous" }).click();
  await expect(at).toHaveText("1 / 4");
  // Escape is pressed in the show's window, yet the speaker's window has to close with it.
  // Listening starts before the key, so the event can't slip by.
  const closing = speaker.waitForEvent("close");
  await page.keyboard.press("Escape");
  await closing;
  await expect(at).toBeHidden();
});
