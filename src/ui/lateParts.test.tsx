/*
 * Renders a late component inside LateParts with a promise that the test settles by hand, and
 * checks that the fallback gives way within a bounded number of event-loop turns.
 */
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { loadAllTexts } from "#src/services/i18n.ts";
import { late } from "./late.ts";
import { LateParts } from "./lateParts.tsx";

it("shows late code as soon as it is there, not a third of a second later", async () => {
  // the part waits for its words, too
  await loadAllTexts();
  // The test drives React without `act`; with this flag set React would warn about updates made
  // outside it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false);
  const arrival = Promise.withResolvers<{ default: () => string }>();
  const Part = late(() => arrival.promise);
  const place = document.createElement("div");
  const root = createRoot(place);
  root.render(
    <LateParts fallback="on its way">
      <Part />
    </LateParts>,
  );
  await expect.poll(() => place.textContent).toBe("on its way");
  arrival.resolve({ default: () => "there" });
  // React draws in a few turns, whatever time they take
  for (let turn = 0; turn < 50; turn++) await new Promise(setImmediate);
  expect(place.textContent).toBe("there");
  root.unmount();
});
