import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

const chart = `<svg viewBox="0 0 300 100" onload="sendPrompt('By itself')">
<rect width="80" height="60" onclick="sendPrompt('Why so much in March?', { month: 3 })"/></svg>`;

test("a press in a chart asks the agent, in words that are marked as the chart's, and nothing asks by itself", async ({
  demo,
  page,
}) => {
  demo.models.play([
    [{ call: "show_widget", input: { title: "Sales", format: "svg", code: chart } }],
    [{ text: "There it is." }],
    [{ text: "A large order." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Show me the figures");
  await composer(page).press("Enter");
  await expect(page.getByText("There it is.")).toBeVisible();
  const frame = page.frameLocator('iframe[title="Sales"]');
  const scrollbar = () =>
    frame.locator("html").evaluate(({ clientWidth }) => window.innerWidth - clientWidth);
  await expect.poll(scrollbar).toBe(0);
  await frame.locator("rect").click();
  await expect(page.getByText("A large order.")).toBeVisible();
  await expect(page.getByText("From a widget click")).toHaveCount(1);
  const told = JSON.stringify(demo.models.requests.at(-1)!.body.messages.at(-1));
  expect(told).toContain("the person has not typed them");
  expect(told).toContain("month");
  expect(JSON.stringify(demo.models.requests)).not.toContain('"By itself"');
  await expect(page.getByText("By itself")).toHaveCount(0);

  // whoever has pressed in a frame still reaches the window by its keys
  await page.keyboard.press("ControlOrMeta+k");
  await expect(page.getByRole("combobox", { name: "Search" })).toBeFocused();
});

test("a page grows while it is written, and a drawing can be looked at over the whole window", async ({
  demo,
  page,
}) => {
  let finish = () => {};
  const until = new Promise<void>((resolve) => (finish = resolve));
  const written = JSON.stringify({ title: "Loan", format: "html", code: "<h1>Ten years</h1><p>More" });
  demo.models.play([
    [{ call: "show_widget", input: { title: "Circle", format: "svg", code: '<svg><circle r="9"/></svg>' } }],
    [{ call: "show_widget", rawInput: written.slice(0, -6) }, { until }],
    [{ text: "Done." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Draw");
  await composer(page).press("Enter");
  await expect(page.frameLocator('iframe[title="Loan"]').getByText("Ten years")).toBeVisible();
  // the last line stands whole, with its margin
  const loan = page.frameLocator('iframe[title="Loan"]').locator("html");
  await expect.poll(() => loan.evaluate((root) => root.scrollHeight - innerHeight)).toBeLessThanOrEqual(0);
  finish();
  await page.getByRole("button", { name: "Circle", exact: true }).click();
  const preview = page.getByRole("dialog", { name: "Resource preview" });
  await expect(preview.frameLocator("iframe").locator("circle")).toBeVisible();
});

test("a drawing whose making was stopped keeps its name and what there is of it", async ({ demo, page }) => {
  const written = JSON.stringify({ title: "Sales", format: "svg", code: '<svg><circle r="9"/></svg>' });
  demo.models.play([
    [
      { call: "show_widget", rawInput: written.slice(0, -'</svg>"}'.length) },
      { until: new Promise<void>(() => {}) },
    ],
  ]);
  await open(page, demo);
  await composer(page).fill("Draw");
  await composer(page).press("Enter");
  await expect(page.getByRole("img", { name: "Sales" })).toBeVisible();
  await page.getByRole("button", { name: "Stop the Agent" }).click();
  const step = page.getByRole("button", { name: /Sales.*Interrupted/ });
  await expect(step).toBeVisible();
  await page.reload();
  await step.click();
  await expect(page.getByRole("img", { name: "Sales" })).toBeVisible();
});

test("a widget in a window of its own asks as well, and a link in it says first where it leads", async ({
  demo,
  page,
}) => {
  const code = `<button onclick="sendPrompt('And over ten years?')">Ask</button> <a href="https://example.com/?all=1">Rates</a>`;
  const drawing = `<svg viewBox="0 0 90 40"><a href="https://example.com/map"><text y="20">Map</text></a></svg>`;
  demo.models.play([
    [{ call: "show_widget", input: { title: "Harbour", format: "svg", code: drawing } }],
    [{ call: "show_widget", input: { title: "Loan", format: "html", code } }],
    [{ text: "There it is." }],
    [{ text: "Twice as much." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Draw");
  await composer(page).press("Enter");
  await expect(page.getByText("There it is.")).toBeVisible();
  await page.frameLocator('iframe[title="Loan"]').getByRole("link", { name: "Rates" }).click();
  await expect(page.getByText("https://example.com/?all=1")).toBeVisible();
  await page.frameLocator('iframe[title="Harbour"]').getByText("Map").click();
  await expect(page.getByText("https://example.com/map")).toBeVisible();
  await page.getByRole("button", { name: "Widget actions" }).last().click();
  const opened = page.waitForEvent("popup");
  await page.getByRole("menuitem", { name: "Open in new window" }).click();
  await (await opened).frameLocator("iframe").getByRole("button", { name: "Ask" }).click();
  await expect(page.getByText("Twice as much.")).toBeVisible();
});
