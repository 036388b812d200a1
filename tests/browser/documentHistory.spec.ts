import { CHAT, type ChatSession, type RunState } from "#protocol/api/chat.ts";
import { DOCUMENT, type DocumentDetail } from "#protocol/api/document.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import type { ItemPage } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

test("a document's history shows what an agent changed and why, and brings the old words back", async ({
  demo,
  page,
}) => {
  const { backend } = demo.norvane;
  const { organization_id, id: workspace_id } = demo.workspace;
  const ask = async <Data>(method: string, path: string, body?: object, headers?: HeadersInit) => {
    const { token } = demo.person;
    const { data, message } = await backend.request<Data>(method, path, { token, body, headers: headers! });
    if (!data) throw new Error(`${path}: ${message}`);
    return data;
  };

  await open(page, demo);
  await page.getByRole("radio", { name: "Chat and files" }).click();
  await page.getByRole("button", { name: "Document", exact: true }).first().click();
  await page.getByRole("textbox", { name: "Title" }).fill("Harbour");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Two boats came in.");
  const text = page.locator(".kivdoc-text");
  await expect(text).toHaveText("Two boats came in.");

  // an agent of this person's, as its host tells of it
  const session = await ask<ChatSession>("POST", CHAT.CREATE, { organization_id, workspace_id });
  await ask("PUT", CHAT.PUT_MESSAGE(session.id, "answer"), {
    id: "answer",
    role: "assistant",
    created_at: "2026-01-01T00:00:00Z",
    agent_run_id: "run",
    content_blocks_json: [{ type: "text", text: "Nobody knows more than that." }],
  });
  const { items } = await ask<ItemPage>("GET", WORKSPACE.CONTEXT_ITEMS(workspace_id));
  const id = items[0]!.resource_id;
  const { document, content } = await ask<DocumentDetail>("GET", DOCUMENT.DETAIL(id));
  const changed = JSON.stringify(content!.description_json).replace("Two boats", "A boat");
  await ask(
    "POST",
    DOCUMENT.SAVE_CONTENT(id),
    { base_version: document.latest_version, base_updated_at: null, content_pm_json: JSON.parse(changed) },
    { [AGENT_RUN_HEADER]: `run ${session.id}` },
  );
  const ended: RunState = {
    run_id: "run",
    sequence: 1,
    revision: 1,
    status: "completed",
    queue_depth: 0,
    state_changed_at: "2026-01-01T00:00:00Z",
  };
  await ask("PUT", CHAT.RUN_STATE(session.id), ended);
  await expect(text).toHaveText("A boat came in.");

  const openHistory = async () => {
    await page.getByRole("button", { name: "More" }).last().click();
    await page.getByRole("menuitem", { name: "Version history" }).click();
  };
  await openHistory();
  const history = page.getByRole("dialog", { name: "Version history" });
  await expect(history.getByRole("deletion")).toHaveText("Two boats came in.");
  await expect(history.getByRole("insertion")).toHaveText("A boat came in.");
  await history.getByRole("button", { name: "View this part of the conversation" }).click();
  await expect(history.getByText("Nobody knows more than that.")).toBeVisible();

  const first = history.getByRole("listitem").filter({ hasText: "Version 1" });
  await first.hover();
  await first.getByRole("button", { name: "Name this version" }).click();
  const name = history.getByRole("textbox", { name: "Name this version" });
  await expect(name).toBeFocused();
  await name.fill("Nobody wants it");
  await page.keyboard.press("Escape");
  await first.hover();
  await first.getByRole("button", { name: "Name this version" }).click();
  await expect(name).toBeFocused();
  await name.fill("Before the agent");
  await page.keyboard.press("Enter");
  await history.getByRole("button", { name: "Before the agent" }).click();
  await history.getByRole("button", { name: "Restore this version" }).click();
  const question = page.getByRole("dialog", { name: "Restore to" });
  await question.getByRole("button", { name: "Restore" }).click();
  await expect(question).toBeHidden();
  await expect(history.getByRole("button", { name: "Version 3" })).toHaveAttribute("aria-current", "true");
  await page.keyboard.press("Escape");
  await expect(history).toBeHidden();
  await expect(text).toHaveText("Two boats came in.");

  await openHistory();
  await history.getByRole("button", { name: "Version 2" }).click();
  await history.getByRole("button", { name: "View conversation" }).click();
  await expect(page.getByText("Nobody knows more than that.")).toBeVisible();
  await expect(text).toBeHidden();
});
