import { createHash } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { startDemo } from "../startDemo.ts";
import { expect, open, test } from "./demo.ts";
import { press } from "./norvane.ts";

const PAGE = `<title>Board</title><script src="board.js"></script>`;
const SCRIPT = `
  const tell = (text) => document.body.append(Object.assign(document.createElement("p"), { textContent: text }));
  addEventListener("message", ({ data }) => data.workspace && tell("In " + data.workspace.name));
  parent.postMessage({ ready: true }, "*");
  addEventListener("load", () => {
    try { tell(parent.document.title) } catch { tell("Norvane is closed to it") }
    fetch("https://example.com").catch(() => tell("The network, too"));
  });
`;

test("people have an app from a catalog beside their work, and it has nothing of theirs", async ({
  page,
}) => {
  const catalog = mkdtempSync(join(tmpdir(), "norvane-catalog-"));
  const files = { "app.json": "{}", "index.html": PAGE, "board.js": SCRIPT };
  const bytes = zipSync(
    Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])),
  );
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const entry = {
    id: "board",
    name: "Board",
    version: "1.0.0",
    path: "board.zip",
    size: bytes.length,
    sha256,
  };
  const forged = { ...entry, id: "forged", name: "Forged", sha256: "0".repeat(64) };
  writeFileSync(join(catalog, "board.zip"), bytes);
  writeFileSync(join(catalog, "catalog.json"), JSON.stringify({ name: "Our shelf", apps: [entry, forged] }));
  const demo = await startDemo({ catalogs: [catalog] });
  try {
    await open(page, demo);
    await expect(page.getByRole("button", { name: "应用中心" })).toHaveAccessibleDescription("新");
    await press(page, "个人资料");
    await press(page, "应用市场");
    await expect(page.getByRole("listitem").filter({ hasText: "表格" })).toContainText("已安装");
    await page.getByRole("tab", { name: "本机应用" }).click();
    const offered = (name: string) => page.getByRole("listitem").filter({ hasText: name });
    await offered("Forged").getByRole("button", { name: "安装" }).click();
    await expect(page.getByText("下载的文件与应用目录中的记录不一致，未安装")).toBeVisible();
    await offered("Board").getByRole("button", { name: "安装" }).click();
    await press(page, "打开");
    const app = page.frameLocator('iframe[title="Board"]');
    for (const line of ["In Shop", "Norvane is closed to it", "The network, too"])
      await expect(app.getByText(line).first()).toBeVisible();
  } finally {
    await demo.close();
    rmSync(catalog, { recursive: true });
  }
});
