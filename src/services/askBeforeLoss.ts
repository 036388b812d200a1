/** The browser asks whoever closes the window, or loads it anew, while something would go with it. */
export const askBeforeLoss = (wouldBeLost: () => boolean): void =>
  window.addEventListener("beforeunload", (event) => {
    if (wouldBeLost()) event.preventDefault();
  });
