/*
 * Renders one film before, during and after its time on the page, and looks for the player each
 * time.
 */
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import type { SlideAnimation, SlideVideoElement } from "#protocol/slides/model.ts";
import { ShowElement } from "./showElement.tsx";

test("a film that comes in later neither plays nor is heard before", () => {
  const element = { id: "film", type: "video", src: "a.mp4", autoplay: true } as SlideVideoElement;
  // With an animation the hidden element stays mounted, so the test must look for the player
  // itself rather than for the element.
  const animations = [{ elId: "film", type: "in", effect: "fadeIn" } as SlideAnimation];
  const shown = (isThere: boolean) => (
    <ShowElement
      element={element}
      visible={isThere}
      animations={animations}
      onActivateLink={() => undefined}
    />
  );
  const { container, rerender } = render(shown(false));
  expect(container.querySelector("video")).toBeNull();
  rerender(shown(true));
  expect(container.querySelector("video")?.autoplay).toBe(true);
  // Hiding it again takes the player away, and with it the sound.
  rerender(shown(false));
  expect(container.querySelector("video")).toBeNull();
});
