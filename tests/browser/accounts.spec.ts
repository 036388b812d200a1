import {
  ORGANIZATION,
  ORGANIZATION_INVITATION,
  type OrganizationRecord,
} from "#protocol/api/organization.ts";
import { expect, openAs, organizationMenu, press, test } from "./norvane.ts";

test.describe("on a German computer", () => {
  test.use({ locale: "de-DE" });

  test("a newcomer finds their organizations and folders again after a restart", async ({
    norvane,
    page,
  }) => {
    const field = (label: string) => page.getByLabel(label, { exact: true });
    const workspace = page.getByRole("button", { name: "Standard-Arbeitsbereich" });
    // the sidebar and a new task both name it
    const folder = (organization: string) =>
      page.getByTitle(`/Norvane/${organization}/Standard-Arbeitsbereich`).first();
    const enter = async (name: string) => {
      await organizationMenu(page).click();
      await page.getByRole("menuitemradio", { name }).click();
    };

    await page.goto(norvane.address());
    await press(page, "Deutsch");
    await field("E-Mail oder Telefonnummer").fill("lin@example.com");
    await field("Passwort").fill("Wolke-7-Regen");
    await field("Passwort wiederholen").fill("Wolke-7-Regen");
    await press(page, "Code senden");
    const message = await page.getByText(/\d{6}/).innerText();
    await field("Code").fill(/\d{6}/.exec(message)![0]);
    await page.keyboard.press("Enter");
    await expect(page.locator("[data-chat-input-textarea]")).toBeFocused();
    await expect(workspace.first()).toBeVisible();
    await expect(folder("Persönlich")).toBeVisible();

    await organizationMenu(page).click();
    await page.getByRole("menuitem", { name: "Organisation erstellen" }).click();
    await page.getByRole("dialog").getByRole("textbox").first().fill("Werkstatt");
    await page.keyboard.press("Enter");
    await expect(folder("Werkstatt")).toBeVisible();
    await enter("Persönliches Konto");
    await expect(folder("Persönlich")).toBeVisible();
    await enter("Werkstatt");
    await expect(folder("Werkstatt")).toBeVisible();
    await expect(organizationMenu(page)).toHaveAttribute("aria-busy", "false");

    await norvane.restartHost();
    await page.goto(norvane.address());
    await expect(page.getByRole("heading", { name: "Was kann ich Ihnen abnehmen?" })).toBeVisible();
    await expect(organizationMenu(page)).toHaveText(/Werkstatt/);
    await expect(folder("Werkstatt")).toBeVisible();
  });
});

test("whoever signs in next finds nothing of the last user", async ({ norvane, page }) => {
  const { backend } = norvane;
  const [ada, bob, cleo] = [await backend.signUp(), await backend.signUp(), await backend.signUp()];
  const foundOrganization = async (name: string, { token }: { token: string }) =>
    (await backend.request<OrganizationRecord>("POST", ORGANIZATION.CREATE, { token, body: { name } })).data!;
  await foundOrganization("Adas Geheimnis", ada);
  const { id } = await foundOrganization("Cleos Angebot", cleo);
  await openAs(ada, norvane, page);
  await organizationMenu(page).click();
  await page.getByRole("menuitemradio", { name: "Adas Geheimnis" }).click();
  await backend.request("POST", ORGANIZATION_INVITATION.CREATE_DIRECT(id), {
    token: cleo.token,
    body: { user_id: ada.id, role: "editor" },
  });
  await expect(page.getByRole("button", { name: "查看邀请" })).toBeVisible();

  await press(page, "个人资料");
  await press(page, "退出登录");
  await page.getByLabel("邮箱或手机号").fill(bob.phone);
  await expect(page.getByRole("button", { name: "查看邀请" })).toHaveCount(0);
  const stored = await page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }));
  expect(stored).not.toMatch(/Geheimnis|Angebot|token/);

  await page.getByLabel("密码", { exact: true }).fill(bob.password);
  await page.keyboard.press("Enter");
  await expect(organizationMenu(page)).toHaveText(/个人账号/);
  await organizationMenu(page).click();
  await expect(page.getByRole("menuitemradio")).toHaveCount(1);
});
