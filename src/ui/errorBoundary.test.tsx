/*
 * Makes a child throw while it is drawn and checks what the boundaries show, report and offer
 * afterwards. A shared switch decides whether the child fails, so a test can mend or break it
 * between two drawings. The reporting services are mocked, which lets the tests look at the calls
 * and sends nothing out.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { ErrorBoundary } from "./errorBoundary.tsx";
import { ModuleErrorBoundary, PanelErrorBoundary } from "./panelErrorBoundary.tsx";

/**
 * `vi.mock` is moved above the imports, so the mock that its factory uses must be hoisted as well.
 */
const { reportError } = vi.hoisted(() => ({ reportError: vi.fn() }));
vi.mock("#src/services/errorReporter.ts", () => ({ reportError }));
vi.mock("#src/services/crashReport.ts", () => ({ captureRenderError: vi.fn() }));

/**
 * Read at each drawing; changing it draws nothing by itself.
 */
let isBroken = true;
function Content() {
  if (isBroken) throw new Error("no page");
  return <p>content</p>;
}

// The switch and the mock outlive a test, so both are set back. React logs caught errors to the
// console, which is silenced here.
beforeEach(() => {
  isBroken = true;
  reportError.mockClear();
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

test("a failure is reported as fatal, and a changed reset key draws the region again", () => {
  const page = (key: string, title = "") => (
    <ErrorBoundary resetKeys={["space", key]}>
      <h1>{title}</h1>
      <Content />
    </ErrorBoundary>
  );
  const { rerender } = render(page("a"));
  expect(reportError).toHaveBeenCalledWith(
    expect.objectContaining({ message: "no page" }),
    expect.objectContaining({ componentStack: expect.stringContaining("Content") }),
    "fatal",
  );
  isBroken = false;
  // The child would succeed now, but only the title differs and the keys are equal, so the notice
  // must stay.
  rerender(page("a", "another title"));
  expect(screen.queryByText("content")).toBeNull();
  rerender(page("b"));
  expect(screen.getByText("content")).toBeTruthy();
  // the new content fails at once: its notice stays
  isBroken = true;
  // The key changes in the same update that fails. The boundary had no error before it, so it
  // doesn't take the new key as a reason to retry.
  rerender(page("c"));
  expect(screen.getByRole("alert")).toBeTruthy();
});

// Null counts as a given fallback; only undefined brings the built-in notice.
test("an empty fallback leaves the region empty", () => {
  const { container } = render(
    <ErrorBoundary fallback={null}>
      <Content />
    </ErrorBoundary>,
  );
  expect(container.textContent).toBe("");
});

test("a panel offers its retries and then none", () => {
  const onError = vi.fn();
  render(
    <PanelErrorBoundary name="canvas" displayName="画布" maxRetries={2} onError={onError}>
      <Content />
    </PanelErrorBoundary>,
  );
  expect(screen.getByText(/画布/)).toBeTruthy();
  fireEvent.click(screen.getByRole("button"));
  fireEvent.click(screen.getByRole("button"));
  // The first failure plus two failed retries make three calls, and with `maxRetries` used up the
  // button goes.
  expect(onError).toHaveBeenCalledTimes(3);
  expect(onError.mock.lastCall?.[1].name).toBe("canvas");
  expect(screen.queryByRole("button")).toBeNull();
});

test.each([
  ["saved", async () => ({ saved: true }), "你的修改已保存。"],
  ["not saved", () => Promise.reject(new Error("disk full")), "未能保存最近的修改。"],
])("a module says whether the work was %s before it offers to load again", async (_, onCrash, text) => {
  render(
    <ModuleErrorBoundary moduleName="slides" onCrash={onCrash} onReload={() => undefined}>
      <Content />
    </ModuleErrorBoundary>,
  );
  // While `onCrash` is pending there is no button yet, so nobody can reload in the middle of
  // saving.
  expect(screen.getByText("正在保存你的修改…")).toBeTruthy();
  expect(screen.queryByRole("button")).toBeNull();
  expect(await screen.findByText(text)).toBeTruthy();
  expect(screen.getByRole("button")).toBeTruthy();
});
