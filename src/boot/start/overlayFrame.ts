import { norvane } from "#src/bridge/host.ts";

const PAGE = "/overlay.html";

/** How long the overlay's scripts may take to run; more each time, as a host that is away may stay so. */
const FIRST_PATIENCE_MS = 3_000;

/** Lays the overlay's page over this one. It takes no click until it has something to show. */
export function mountOverlay(): void {
  const frame = document.createElement("iframe");
  frame.src = PAGE;
  frame.title = "Norvane";
  frame.inert = true;
  // an open dialog hides the rest of the page from screen readers, but not what is asked above it
  frame.dataset["radixAriaHiddenExclude"] = "";
  Object.assign(frame.style, {
    position: "fixed",
    inset: "0",
    width: "100%",
    height: "100%",
    border: "0",
    // above every layer of the page itself
    zIndex: "2147483647",
    pointerEvents: "none",
    clipPath: "inset(100%)",
  });
  let patience = FIRST_PATIENCE_MS;
  frame.addEventListener("load", () => {
    setTimeout(() => {
      if (!norvane()?.overlay?.onConfirmResult) frame.src = PAGE;
    }, patience);
    patience *= 2;
  });
  document.body.append(frame);
}
