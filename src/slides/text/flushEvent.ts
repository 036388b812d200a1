/**
 * The event after which all words are in the store. Whoever saves, shows or closes a deck dispatches it on the window.
 */
export const FLUSH_TEXT_EVENT = "kivslide:flush-text-edit";

/** Has whoever is writing somewhere put the words into the deck, before it shows another page or is saved. */
export const writeOpenTexts = (): void => void window.dispatchEvent(new Event(FLUSH_TEXT_EVENT));
