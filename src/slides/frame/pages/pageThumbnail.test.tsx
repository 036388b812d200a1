/*
 * Checks that a page whose drawing throws loses only its picture. One tile is rendered with
 * elements undefined, where its button must stay, and then again with an empty list, where the
 * slide must appear.
 */
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { PageThumbnail } from "./pageThumbnail.tsx";

// Vitest lifts both mocks above the imports, so the error raised here on purpose reaches neither
// of the real reporting modules.
vi.mock("#src/services/errorReporter.ts", () => ({ reportError: vi.fn() }));
vi.mock("#src/services/crashReport.ts", () => ({ captureRenderError: vi.fn() }));

const theme = { colors: {}, fonts: {} } as unknown as SlideTheme;
const size = { canvasWidth: 1280, canvasHeight: 720, thumbWidth: 160 };

test("a page that can't be drawn keeps its place in the row, and shows once it was mended", () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const row = (elements: unknown) => (
    <PageThumbnail
      page={{ id: "p", elements } as SlidePage}
      theme={theme}
      index={0}
      isActive
      {...size}
      onClick={() => undefined}
      onContextMenu={() => undefined}
    />
  );
  const { container, rerender } = render(row(undefined));
  expect(screen.getByRole("button")).toBeTruthy();
  expect(container.querySelector(".kivslide-slide")).toBeNull();
  rerender(row([]));
  expect(container.querySelector(".kivslide-slide")).toBeTruthy();
});
