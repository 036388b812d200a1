const PAGE = "/overlay.html";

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
  document.body.append(frame);
}
