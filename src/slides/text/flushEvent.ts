/** Whoever saves, shows or closes a deck dispatches it on the window: then all words are in the store. */
export const FLUSH_TEXT_EVENT = "kivslide:flush-text-edit";
