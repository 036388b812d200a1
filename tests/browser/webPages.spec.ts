import { serveSite } from "../../host/browser/testing.ts";
import { textOf } from "../models/scriptedServer.ts";
import { approval, composer, expect, open, readApproval, test } from "./demo.ts";
import { answer } from "./norvane.ts";

test.use({ locale: "en-US" });

test("a web page is typed in, searched, opens another one, and is there again after a reload", async ({
  demo,
  page,
}) => {
  const site = await serveSite({
    "/": `<title>Orders</title><style>* { font: 20px sans-serif; margin: 0 }</style>
      <input autofocus style="display:block;width:300px;height:60px" oninput="document.title = value">
      <a href="/terms" target="_blank" style="display:block;width:300px;height:60px">Terms</a>`,
    "/terms": "<title>Terms</title>",
  });
  await open(page, demo);
  const tab = (name: string) => page.getByRole("tab", { name });
  const address = page.getByRole("textbox", { name: "Enter URL..." });
  await page.keyboard.press("Control+T");
  await expect(address).toBeFocused();
  await page.keyboard.type(site.url.slice("http://".length));
  await page.keyboard.press("Enter");
  await expect(tab("Orders")).toBeVisible();

  await page.keyboard.type("A-47");
  await expect(tab("A-47")).toBeVisible();
  await page.keyboard.press("Control+F");
  await page.keyboard.type("nowhere");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("search")).toContainText("No matches");
  await page.keyboard.press("Escape");

  const picture = page.getByRole("tabpanel").locator("canvas");
  await picture.click({ position: { x: 20, y: 90 } });
  await expect(tab("Terms")).toHaveAttribute("aria-selected", "true");
  await page.reload();
  await expect(tab("Terms")).toHaveAttribute("aria-selected", "true");
  await expect(address.last()).toHaveValue(/terms$/);

  // their next tab begins there, and still takes another address at once
  await page.getByRole("tabpanel").getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Open in new tabs" }).click();
  await expect(page.getByRole("menu")).toBeHidden();
  await page.keyboard.press("Control+T");
  await expect(tab("Terms")).toHaveCount(2);
  await expect(address.last()).toBeFocused();
  site.close();
});

test("an agent reads a page, opens it beside the conversation and sees the tabs", async ({ demo, page }) => {
  const site = await serveSite({ "/": "<title>Prices</title><h1>A table costs 80</h1>" });
  const answers: string[] = [];
  demo.models.play(({ messages }) => {
    answers.push(textOf(messages.at(-1)!.content));
    const steps = [
      { call: "web_page_fetch", input: { url: `${site.url}/` } },
      { call: "open_in_workbench", input: { link: `${site.url}/` } },
      { call: "list_open_tabs", input: {} },
    ];
    return [steps[answers.length - 1] ?? { text: "The table costs 80." }];
  });
  await open(page, demo);
  await composer(page).fill("What does a table cost?");
  await page.keyboard.press("Enter");
  // this computer's own services are asked for one by one, and to read a page isn't to open it
  for (const action of ["Read web page", "Open tab"]) {
    await expect(approval(page).getByText(action)).toBeVisible();
    await readApproval(page);
    await approval(page).getByRole("button", { name: "Allow", exact: true }).click();
  }
  await expect(page.getByText("The table costs 80.")).toBeVisible();
  expect(answers[1]).toContain("# A table costs 80");
  expect(answers[3]).toMatch(/kivweb:.* · http.* · in sight/);
  await expect(page.getByRole("tab", { name: "Prices" })).toBeVisible();
  site.close();
});

test("where a page lets no agent in, the person signs in and lets theirs read on there", async ({
  demo,
  page,
}) => {
  const site = await serveSite({
    "/": (request, response) => {
      const isMember = request.headers.cookie?.includes("member=1");
      const door = `<title>Members</title><form action="/in"><input type="password">
        <button style="position:fixed;inset:0">Sign in</button></form>`;
      response.setHeader("Content-Type", "text/html");
      response.end(isMember ? "<title>Prices</title><main>A table costs 42.</main>" : door);
    },
    "/in?": (_request, response) =>
      void response.writeHead(303, { "Set-Cookie": "member=1", Location: "/" }).end(),
  });
  demo.models.play(({ messages }) =>
    messages.at(-1)!.role === "tool"
      ? [{ text: "It says: " }, { text: textOf(messages.at(-1)!.content) }]
      : [{ call: "web_page_fetch", input: { url: `${site.url}/` } }],
  );
  await open(page, demo);
  await composer(page).fill(`What costs what at ${site.url}/ ?`);
  await page.keyboard.press("Enter");
  await answer(page.getByRole("button", { name: "Allow", exact: true }));
  await page.getByRole("button", { name: "Open the page" }).click();
  await expect(page.getByRole("tab", { name: "Members" })).toBeVisible();
  await expect(async () => {
    await page.getByRole("tabpanel").locator("canvas").click();
    await expect(page.getByRole("tab", { name: "Prices" })).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await page.getByText("Continue on this page").click();
  await answer(page.getByRole("button", { name: "Submit answer" }));
  await expect(page.getByText("A table costs 42.")).toBeVisible();
  site.close();
});
