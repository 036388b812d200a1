import { randomUUID } from "node:crypto";
import type { Locator, Page } from "@playwright/test";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import type { Demo } from "../startDemo.ts";
import { composer, expect, test } from "./demo.ts";
import { hasStarted, press } from "./norvane.ts";

test.use({ locale: "en-US" });

async function ask(page: Page, { norvane }: Demo, words: string) {
  await page.goto(norvane.address());
  await hasStarted(page);
  await composer(page).fill(words);
  await composer(page).press("Enter");
}

test("a failed answer says why, and goes on when the person wants it", async ({ demo, page }) => {
  demo.models.play([{ status: 401, error: "This key is not known" }, [{ text: "Here I am again." }]]);
  await ask(page, demo, "Hello");
  await expect(page.getByText("The model’s service doesn’t accept the API key")).toBeVisible();
  await expect(page.getByText("This key is not known")).toBeVisible();
  await expect(page.getByRole("button", { name: "Open model settings" })).toBeVisible();
  await press(page, "Try again");
  await expect(page.getByText("Here I am again.")).toBeVisible();
  await expect(page.getByText("doesn’t accept the API key")).toBeHidden();
  await expect(page.getByText("Please go on.")).toBeHidden();
});

test("a busy service is asked again by itself, and the window counts down to it", async ({ demo, page }) => {
  demo.models.play([{ status: 429, error: "Slow down", retryAfter: 4 }, [{ text: "Here I am." }]]);
  await ask(page, demo, "Hello");
  await expect(page.getByText(/^The service is busy\. Trying again in \d s$/)).toBeVisible();
  await expect(page.getByText("Here I am.")).toBeVisible();
  await expect(page.getByText("The service is busy")).toBeHidden();
});

test("what an answer had said stays readable until it has begun anew", async ({ demo, page }) => {
  const read = Promise.withResolvers<void>();
  const compared = Promise.withResolvers<void>();
  demo.models.play([
    [{ text: "The first half of an answer." }, { until: read.promise }, "cut"],
    [{ until: compared.promise }, { text: "A whole answer.\n\n- [ ] Run `npm test`" }],
  ]);
  await ask(page, demo, "Hello");
  const broken = page.getByText("The first half of an answer.");
  const why = page.getByText("The connection broke, the answer begins anew");
  await expect(broken).toBeVisible();
  await expect(why).toBeHidden();
  read.resolve();
  await expect(why).toBeVisible();
  await expect(broken).toBeVisible();
  compared.resolve();
  await expect(page.getByText("A whole answer.")).toBeVisible();
  await expect(broken).toBeHidden();
  await expect(why).toBeHidden();
  // the sign of a task stands in its line
  const middleOf = async (part: Locator) => {
    const { y, height } = (await part.boundingBox())!;
    return y + height / 2;
  };
  const sign = await middleOf(page.getByRole("img", { name: "To do" }));
  expect(Math.abs(sign - (await middleOf(page.getByText("npm test"))))).toBeLessThan(4);
});

test("an answer can neither run code nor load anything by itself", async ({ demo, page }) => {
  const requests: string[] = [];
  page.on("request", (request) => requests.push(request.url()));
  const text = `<img src=x onerror="window.taken = 1"><script>window.taken = 1</script>

[click](javascript:window.taken=1) ![chart](https://elsewhere.example/?secret=1)

\`\`\`mermaid
flowchart LR
  a["<img src=x onerror=window.taken=1>"] --> b
  click a "javascript:window.taken=1"
\`\`\`

The end.`;
  demo.models.play([[{ text }]]);
  await ask(page, demo, "Hello");
  await expect(page.getByText("The end.")).toBeVisible();
  await expect(page.locator(".markdown-body svg[id^=diagram]")).toBeVisible();
  await expect(page.getByRole("log").getByRole("link")).toHaveCount(0);
  expect(await page.evaluate(() => "taken" in window)).toBe(false);
  expect(requests.filter((url) => url.includes("elsewhere.example"))).toEqual([]);
  await press(page, "Show the picture from elsewhere.example");
  await expect.poll(() => requests.some((url) => url.includes("elsewhere.example"))).toBe(true);
});

test("a long conversation opens at its end and holds still while older messages arrive", async ({
  demo,
  page,
}) => {
  const send = <Data>(method: string, path: string, body: object) =>
    demo.norvane.backend.request<Data>(method, path, { token: demo.person.token, body });
  const { data: session } = await send<ChatSession>("POST", CHAT.CREATE, {
    organization_id: demo.workspace.organization_id,
    workspace_id: demo.workspace.id,
  });
  for (let number = 0; number < 120; number++) {
    const stored: StoredMessage = {
      id: randomUUID(),
      role: number % 3 === 0 ? "user" : "assistant",
      created_at: new Date(Date.UTC(2026, 0, 1) + number * 1_000).toISOString(),
      content: `Message ${number}.`,
      content_blocks_json: [
        { type: "text", text: `Message ${number}. ${"More words. ".repeat((number * 7) % 40)}` },
      ],
    };
    await send("PUT", CHAT.PUT_MESSAGE(session!.id, stored.id), stored);
  }
  await send("PUT", CHAT.UPDATE(session!.id), { title: "A long talk" });
  await page.goto(demo.norvane.address());
  await hasStarted(page);
  await page.getByRole("button", { name: "A long talk" }).click();
  await expect(page.getByText("Message 119.")).toBeInViewport();

  // the first page is read to its top while no other can come
  demo.norvane.link.takeDown();
  const oldest = page.getByText("Message 70.");
  await page.getByRole("log", { name: "Conversation" }).hover();
  await expect(async () => {
    await page.mouse.wheel(0, -2_000);
    await expect(oldest).toBeInViewport({ timeout: 500 });
  }).toPass();
  const place = async () => Math.round((await oldest.boundingBox())!.y);
  const before = await place();
  demo.norvane.link.restore();
  await expect(async () => {
    await page.mouse.wheel(0, 10);
    await page.mouse.wheel(0, -10);
    await expect(page.getByText("Message 69.")).toBeAttached({ timeout: 500 });
  }).toPass();
  expect(Math.abs((await place()) - before)).toBeLessThan(15);

  const toLatest = page.getByRole("button", { name: "To the latest message" });
  await toLatest.click();
  await expect(page.getByText("Message 119.")).toBeInViewport();
  await expect(toLatest).toBeHidden();
});
