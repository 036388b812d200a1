import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

const LONG = `${"A line of boats\n".repeat(80)}and the quartzite Café`;

test("one key finds a message by two Chinese characters, a file, a page of the settings and what can be done", async ({
  demo,
  page,
}) => {
  const { person, workspace, norvane } = demo;
  const send = async <Data>(method: string, path: string, body: object) =>
    (await norvane.backend.request<Data>(method, path, { token: person.token, body })).data!;
  const session = await send<ChatSession>("POST", CHAT.CREATE, {
    organization_id: workspace.organization_id,
    workspace_id: workspace.id,
  });
  const message = { role: "user", created_at: new Date().toISOString() };
  for (let number = 0; number < 30; number++)
    await send("PUT", CHAT.PUT_MESSAGE(session.id, `m${number}`), {
      ...message,
      id: `m${number}`,
      content:
        { 3: "第三季度的发票在这里", 4: "The forecast is ready", 5: LONG }[number] ??
        `Line ${number}\n\n\n\n`,
    });
  await norvane.backend.search.settled();
  await open(page, demo);

  const search = async (words: string) => {
    await page.keyboard.press("Control+K");
    await page.getByRole("combobox", { name: "Search" }).fill(words);
  };
  const result = (name: string) => page.getByRole("option", { name });
  await search("季度");
  await expect(result("第三季度的发票在这里")).toHaveAttribute("aria-selected", "true");
  await page.keyboard.press("Enter");
  await expect(page.getByText("第三季度的发票在这里")).toBeInViewport();
  await expect(composer(page)).toBeFocused();

  // folded, and higher than the window
  await search("quartzite cafe");
  await result("line of boats").click();
  const marked = () =>
    page.evaluate(() =>
      [...(CSS.highlights.get("words-found") ?? [])].map((range) => {
        const { top } = (range as Range).getBoundingClientRect();
        return top > 0 && top < innerHeight && range.toString();
      }),
    );
  await expect.poll(marked).toEqual(["quartzite", "Café"]);
  await page.keyboard.press("Shift");
  expect(await marked()).toEqual([]);

  await search("price");
  await page.getByRole("tab", { name: "Messages" }).click();
  await expect(result("price.js")).toBeHidden();
  await expect(page.getByRole("tab", { name: "Conversations with people" })).toBeVisible();
  await page.getByRole("tab", { name: "Documents and files" }).click();
  await result("price.js").click();
  await expect(page.getByRole("tab", { name: "price.js" })).toHaveAttribute("aria-selected", "true");

  await search("forceast");
  await page.getByRole("button", { name: "forecast", exact: true }).click();
  await expect(result("The forecast is ready")).toBeVisible();
  await page.keyboard.press("Escape");

  await search("language");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("heading", { name: /language/i }).first()).toBeVisible();

  // from elsewhere it leads back to the tab that is open there
  await search("price.js");
  await expect(page.getByRole("group", { name: "Open tabs" })).toBeVisible();
  await page.keyboard.press("Enter");
  await expect(page.getByRole("tab", { name: "price.js" })).toBeVisible();

  // whoever works in a file goes on in the one that they have found
  await search("package.json");
  await result("package.json").click();
  await page.locator(".cm-content", { hasText: "node --test" }).click();
  await search("price.js");
  await page.keyboard.press("Enter");
  await expect(page.locator(".cm-content:focus")).toContainText("price");

  await search("new task");
  await page.keyboard.press("Enter");
  await expect(page.getByText("What can I take off your hands?")).toBeVisible();
  await expect(composer(page)).toBeFocused();
});
