/*
 * Renders the lightbox body with a stubbed host bridge and drives the pan hook with made-up
 * pointer events. The body tests share one request mock, cleared before each test, so its count of
 * calls tells whether a thing was fetched at all. Each rendering gets a query client of its own,
 * so an answer to one is not cached for the next.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { LightboxResourceBody } from "./lightboxBody.tsx";
import { clampPan, useLightboxImagePan } from "./useLightboxImagePan.ts";

const apiRequest = vi.fn(async () => ({ status: 200, headers: {}, data: "Plain words" }));
beforeEach(() => {
  apiRequest.mockClear();
  vi.stubGlobal("Norvane", { apiRequest, content: { frameAddress: () => "about:blank" } });
});

const MEGABYTE = 1024 * 1024;

/**
 * The given fields go last and so replace the plain file set here. The pan comes from the real
 * hook at scale 1, as the body needs one for pictures.
 */
function show(item: Partial<LightboxResource>, isChosen = true) {
  const { result } = renderHook(() => useLightboxImagePan(1, ""));
  const whole = { id: "a", kind: "file", url: "https://a.example/a", name: "a", ...item } as const;
  return render(
    <QueryClientProvider client={new QueryClient()}>
      <LightboxResourceBody item={whole} scale={1} pan={result.current} isChosen={isChosen} />
    </QueryClientProvider>,
  );
}

test("a file above the limit isn't fetched, one of unknown size is, and texts have no limit", async () => {
  show({ kind: "pdf", name: "plan.pdf", size: 300 * MEGABYTE });
  expect(screen.getByText("文件过大，无法在 App 内预览")).toBeTruthy();
  expect(screen.getByText(/300.*100/)).toBeTruthy();
  expect(apiRequest).not.toHaveBeenCalled();
  // A promise that never settles holds the PDF at loading, so the test needs no viewer for it. It
  // serves one call only; the text below gets the usual answer.
  apiRequest.mockReturnValueOnce(new Promise(() => undefined));
  show({ kind: "pdf", name: "plan.pdf" });
  await vi.waitFor(() => expect(apiRequest).toHaveBeenCalledOnce());
  show({ kind: "txt", name: "all", size: 300 * MEGABYTE });
  expect(await screen.findByText("Plain words")).toBeTruthy();
});

test("what lies elsewhere loads only when somebody has asked for it", () => {
  const { container } = show({ kind: "image" }, false);
  expect(container.querySelector("img")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "加载" }));
  expect(container.querySelector("img")?.src).toBe("https://a.example/a");
});

test("a diagram without its code shows as a picture, one without anything says so", () => {
  const { container } = show({
    kind: "widget",
    format: "mermaid",
    url: "",
    imageUrl: "data:image/png;base64,",
  });
  expect(container.querySelector("img")).not.toBeNull();
  show({ kind: "widget", url: "" });
  expect(screen.getByText("图示暂不可预览")).toBeTruthy();
});

/**
 * The cast lets this pass for a whole pointer event. The picture it is said to be over measures
 * 400 by 200.
 */
const pointer = (x: number, y = 0) =>
  ({
    pointerId: 1,
    isPrimary: true,
    clientX: x,
    clientY: y,
    preventDefault: vi.fn(),
    currentTarget: { setPointerCapture: vi.fn(), offsetWidth: 400, offsetHeight: 200 },
  }) as never;

test("an enlarged picture can be moved; the next one and the original size begin in the middle", () => {
  const { result, rerender } = renderHook(({ scale, key }) => useLightboxImagePan(scale, key), {
    initialProps: { scale: 1, key: "a" },
  });
  const drag = () => {
    act(() => result.current.onPointerDown(pointer(0)));
    act(() => result.current.onPointerMove(pointer(50, 20)));
    act(() => result.current.onPointerUp(pointer(50, 20)));
    return result.current.offset;
  };
  expect(drag()).toEqual({ x: 0, y: 0 });
  rerender({ scale: 2, key: "a" });
  expect(drag()).toEqual({ x: 50, y: 20 });
  rerender({ scale: 2, key: "b" });
  expect(result.current.offset).toEqual({ x: 0, y: 0 });
  drag();
  rerender({ scale: 1, key: "b" });
  expect(result.current.offset).toEqual({ x: 0, y: 0 });
  // At scale 2 a picture of 400 by 200 reaches 200 and 100 beyond its place on each side, and no
  // move may go further.
  expect(clampPan({ x: 900, y: -900 }, 2, { width: 400, height: 200 })).toEqual({ x: 200, y: -100 });
});
