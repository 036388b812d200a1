import { expect, type Page, test } from "@playwright/test";
import { serveCells } from "../../bench/pages/serve.ts";

let pages: Awaited<ReturnType<typeof serveCells>>;

test.beforeAll(async () => {
  pages = await serveCells();
});
test.afterAll(() => pages?.close());

async function open(page: Page, query = "") {
  await page.goto(`${pages.url}bench/pages/cells.html?${query}`);
  await page.waitForFunction(() => "paintCells" in window);
}

/** The colours of the canvas in this box, in pixels of the screen. */
const pixels = (page: Page, box: { x: number; y: number; width: number; height: number }) =>
  page.evaluate(({ x, y, width, height }) => {
    const { data } = document.querySelector("canvas")!.getContext("2d")!.getImageData(x, y, width, height);
    return Array.from({ length: width * height }, (_, at) => data.slice(at * 4, at * 4 + 3).join());
  }, box);

for (const deviceScaleFactor of [0.67, 1, 1.25, 1.5, 2]) {
  test.describe(`at a density of ${deviceScaleFactor}`, () => {
    test.use({ deviceScaleFactor, viewport: { width: 1200, height: 700 } });

    test("lines are sharp, also in the middle of a scroll", async ({ page }) => {
      await open(page);
      await page.evaluate(() =>
        window.paintCells({
          scrollState: { scrollLeft: 0.4, scrollTop: 13.3, isScrolling: true },
          mouseState: { type: "Blank", rowIndex: -1, columnIndex: -1, x: 0, y: 0, isOutOfBounds: true },
        }),
      );
      // down a column's empty edge, from the header's to the summary's line
      const [top, bottom] = [120 * deviceScaleFactor, 220 * deviceScaleFactor].map(Math.round) as [
        number,
        number,
      ];
      const x = Math.round(67 * deviceScaleFactor);
      const colours = await pixels(page, { x, y: top, width: 1, height: bottom - top });
      const counts = Map.groupBy(colours, (colour) => colour);
      expect(counts.size, "ground and line, and nothing between them").toBe(2);
      const line = Math.min(...Array.from(counts.values(), ({ length }) => length));
      expect(line).toBe(3 * Math.max(1, Math.floor(deviceScaleFactor)));
    });
  });
}

test("what a cell can't show leaves the others as they are", async ({ page }) => {
  const errors: string[] = [];
  page.on("pageerror", ({ message }) => errors.push(message));
  await open(page, "records=3");
  const hasInk = async (column: number) => {
    const box = { x: 64 + column * 220 + 10, y: 36 + 4, width: 60, height: 24 };
    return new Set(await pixels(page, box)).size > 2;
  };
  await page.evaluate(() =>
    window.paintCells({
      getCellContent: ([column]) =>
        [
          { type: "Select", data: 5, displayData: 5 },
          { type: "Text", data: "still here", displayData: "still here" },
          { type: "Unheard of", data: "unheard of" },
        ][column % 3] as never,
    }),
  );
  expect([await hasInk(0), await hasInk(1)]).toEqual([true, true]);
  expect(errors).toEqual([]);
});

test("a group's long name ends before the statistic in the same cell", async ({ page }) => {
  await open(page, "groups=1");
  const end = async (name: string) => {
    await page.evaluate((data) => {
      window.paintCells({
        groupCollection: {
          groupColumns: [{ id: "f0", name: "Task", icon: "text", width: 220 }],
          getGroupCell: () => ({ type: "Text", data, displayData: data }),
        },
        columnStatistics: { total: {}, groups: { Waiting: { f0: "100%" } } },
      });
    }, name);
    return pixels(page, { x: 64 + 220 - 44, y: 36 + 6, width: 42, height: 24 });
  };
  const short = await end("A");
  expect(new Set(short).size).toBeGreaterThan(2);
  expect(await end("A very long name ".repeat(5))).toEqual(short);
});

test("a table follows its window to a screen of another density", async ({ page }) => {
  await open(page);
  const session = await page.context().newCDPSession(page);
  for (const deviceScaleFactor of [2, 1]) {
    await session.send("Emulation.setDeviceMetricsOverride", {
      width: 1000,
      height: 600,
      deviceScaleFactor,
      mobile: false,
    });
    await expect
      .poll(() =>
        page.evaluate(() => {
          window.paintCells({});
          const { width, height, style } = document.querySelector("canvas")!;
          return [width, height, style.width];
        }),
      )
      .toEqual([1000 * deviceScaleFactor, 600 * deviceScaleFactor, "1000px"]);
  }
});
