import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, preview, type PreviewServer } from "vite";
import { pageHead } from "../../scripts/vite/pageHead.ts";
import { texts } from "../../scripts/vite/texts.ts";
import { COLOR_SCHEMES } from "../../src/ui/colorSchemes.ts";
import { restyledAtOnce } from "./restyled.ts";

const root = join(import.meta.dirname, "../..");
let server: PreviewServer;
let outDir: string;
let gallery: string;

test.describe.configure({ mode: "default" });

test.beforeAll(async () => {
  outDir = await mkdtemp(join(tmpdir(), "norvane-gallery-"));
  // the project's own settings build the product's pages, of which the gallery is none
  const settings = { root, configFile: false, logLevel: "error" } as const;
  await build({
    ...settings,
    plugins: [react(), tailwindcss(), pageHead(), texts()],
    build: { outDir, emptyOutDir: true, rollupOptions: { input: join(root, "gallery.html") } },
  });
  server = await preview({ ...settings, build: { outDir }, preview: { port: 0 } });
  gallery = `${server.resolvedUrls!.local[0]}gallery.html`;
});

/** Shows one section of the gallery, or all of them. */
const open = (page: Page, section = "") => page.goto(`${gallery}?section=${encodeURIComponent(section)}`);

test.afterAll(async () => {
  await server?.close();
  await rm(outDir, { recursive: true });
});

test("closing a dialog brings the focus back, also to the button of a menu that is gone", async ({
  page,
}) => {
  await open(page, "Overlays");
  for (const [opener, keys] of [
    ["Open dialog", ["Enter"]],
    ["More actions", ["Enter", "Enter"]],
  ] as const) {
    await page.getByRole("button", { name: opener }).focus();
    for (const key of keys) {
      await page.keyboard.press(key);
      await expect(page.locator("[role=menu], [role=dialog]").last()).toBeVisible();
    }
    await expect(page.getByRole("textbox", { name: "Name" })).toBeFocused();
    await page.keyboard.press("Escape");
    await expect(page.getByRole("button", { name: opener })).toBeFocused();
  }
});

test("a name is changed in its place from the menu of its row, and the keyboard goes on from there", async ({
  page,
}) => {
  await open(page, "Editing");
  await page.getByRole("button", { name: "Actions for Team" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "Rename" }).press("Enter");
  const field = page.getByRole("main").getByRole("textbox", { name: "Name" });
  await expect(field).toBeFocused();
  // the menu leaves with a movement, and must not take the focus along when it is gone
  await expect(page.getByRole("menu")).toHaveCount(0);
  await field.pressSequentially("Alle");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("button", { name: "Actions for Alle" })).toBeFocused();
});

test("what the keys have lifted goes back as soon as somebody takes the mouse, and keeps them no longer", async ({
  page,
}) => {
  await open(page, "Editing");
  const names = page.getByText("产品计划", { exact: true });
  await page.getByRole("button", { name: "产品计划", exact: true }).focus();
  await page.keyboard.press("Space");
  await expect(names).toHaveCount(2);
  const field = page.getByRole("main").getByRole("textbox").first();
  await field.click();
  await expect(names).toHaveCount(1);
  // the lifted one would take the focus with the next frames
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
  await expect(field).toBeFocused();
});

test("a long text in a dialog is read with the keys alone", async ({ page }) => {
  await open(page, "Overlays");
  await page.getByRole("button", { name: "Long dialog" }).press("Enter");
  await page.getByText("第 1 条").waitFor();
  await page.keyboard.press("End");
  await expect(page.getByText("第 60 条")).toBeInViewport();
});

test("what opens with a movement also leaves with one", async ({ page }) => {
  await open(page, "Overlays");
  await page.evaluate(() => {
    const started = ((window as unknown as { started: string[] }).started = []) as string[];
    document.addEventListener("animationstart", (event) => started.push(event.animationName));
  });
  for (const name of ["Open dialog", "Open sheet", "Popover"]) {
    await page.getByRole("button", { name, exact: true }).click();
    await page.getByRole("dialog").waitFor();
    await page.keyboard.press("Escape");
    await expect(page.getByRole("dialog")).toHaveCount(0);
  }
  const started = await page.evaluate(() => (window as unknown as { started: string[] }).started);
  expect(started).toEqual(expect.arrayContaining(["dialog-out", "fade-out", "slide-out", "pop-out"]));
});

test("a toast over an open dialog can be heard and pressed, and the dialog stays", async ({ page }) => {
  await open(page);
  await page.getByRole("button", { name: "Open dialog" }).click();
  await page.getByRole("dialog").waitFor();
  await page.evaluate(() => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.find((button) => button.textContent === "Neutral")!.click();
  });
  const toast = page.getByRole("status").filter({ hasText: "已复制链接" });
  await toast.getByRole("button").click();
  await expect(toast).toHaveCount(0);
  await expect(page.getByRole("dialog")).toBeVisible();
});

test("what lies below an open menu can't be pressed, and isn't styled anew for it", async ({
  page,
  browser,
}) => {
  await open(page);
  const below = page.getByRole("radio", { name: "Dark" });
  const { x, y } = (await below.boundingBox())!;
  const all = await page.locator("#root *").count();
  for (const [opener, entry] of [
    [page.getByRole("button", { name: "More actions" }), page.getByRole("menuitem", { name: "Duplicate" })],
    [page.getByRole("combobox", { name: "Accent" }), page.getByRole("option", { name: "blue" })],
  ] as const) {
    await opener.scrollIntoViewIfNeeded();
    const restyled = await restyledAtOnce(browser, page, async () => {
      await opener.click();
      await expect(entry).toBeVisible();
      await page.mouse.click(x + 5, y + 5);
      await expect(entry).toHaveCount(0);
    });
    expect(restyled).toBeLessThan(all / 2);
    await expect(below).not.toBeChecked();
  }
  await below.click();
  await expect(below).toBeChecked();
});

test("the arrow keys reach the other end of a long list, whose rows are drawn as they come into sight", async ({
  page,
}) => {
  await open(page, "Fields and rules");
  const field = page.getByRole("combobox", { name: "Place" });
  await field.press("ArrowDown");
  await expect(page.getByRole("option", { name: "Place 1", exact: true })).toBeVisible();
  expect(await page.getByRole("option").count()).toBeLessThan(60);
  await page.keyboard.press("ArrowUp");
  await expect(page.getByRole("option", { name: "Place 2000" })).toBeInViewport();
  await page.keyboard.press("Enter");
  await expect(field).toHaveText("Place 2000");
});

test("text is legible in every accent, light and dark, in either frame", async ({ page }) => {
  await open(page, "Buttons");
  for (const accent of Object.keys(COLOR_SCHEMES))
    for (const theme of ["light", "dark"])
      for (const frame of ["white", "forest"]) {
        const tooWeak = await page.evaluate(measureContrasts, { accent, theme, frame });
        expect(tooWeak, `${accent}, ${theme}, ${frame}`).toEqual([]);
      }
});

/** The pairs of text and surface whose contrast is below 4.5 to 1. */
function measureContrasts({ accent, theme, frame }: Record<"accent" | "theme" | "frame", string>): string[] {
  const { documentElement: page } = document;
  page.removeAttribute("style");
  page.dataset.colorScheme = accent;
  page.dataset.sidebarTheme = frame;
  page.classList.toggle("dark", theme === "dark");

  const surfaces = ["background", "surface", "raised", "sunken"];
  const texts = [
    "foreground",
    "muted-foreground",
    "faint-foreground",
    "accent-legible",
    "success",
    "warning",
    "danger",
    "info",
  ];
  const pairs = surfaces.flatMap((surface) => texts.map((text) => [text, surface]));
  pairs.push(["primary-foreground", "accent-fill"]);
  for (const status of ["success", "warning", "danger", "info"]) pairs.push(["on-status", status]);

  const canvas = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const probe = document.body.appendChild(document.createElement("i"));
  const luminanceOf = (name: string) => {
    probe.style.color = /^(accent|primary)-/.test(name) ? `var(--${name})` : `hsl(var(--${name}))`;
    canvas.fillStyle = getComputedStyle(probe).color;
    canvas.fillRect(0, 0, 1, 1);
    const [red, green, blue] = [...canvas.getImageData(0, 0, 1, 1).data].map((part) => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
  };
  const weak = pairs.flatMap(([text, surface]) => {
    const [darker, lighter] = [luminanceOf(text!), luminanceOf(surface!)].sort((a, b) => a - b);
    const contrast = (lighter! + 0.05) / (darker! + 0.05);
    return contrast < 4.5 ? [`${text} on ${surface}: ${contrast.toFixed(2)}`] : [];
  });
  probe.remove();
  return weak;
}
