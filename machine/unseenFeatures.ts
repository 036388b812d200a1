/**
 * The suggestions below the address bar are pages of their own, which each window of a browser without a screen would
 * load as well: two thirds of what its start costs.
 */
export const UNSEEN_FEATURES = ["WebUIOmniboxPopup", "WebUIOmniboxAimPopup", "WebUIOmniboxFullPopup"];
