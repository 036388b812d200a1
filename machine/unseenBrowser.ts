export const UNSEEN_FEATURES = [
  // the suggestions below the address bar are pages of their own, which each window of a browser without a screen
  // would load as well: two thirds of what its start costs
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  // it would tell its maker of each form
  "AutofillServerCommunication",
];

/** Starts a browser that has no window, and whose pages are led through its own pipe. */
export const UNSEEN_FLAGS = [
  "--headless",
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-extensions",
  `--disable-features=${UNSEEN_FEATURES.join()}`,
];
