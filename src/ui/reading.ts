/** What lists of messages need: holds the place where somebody reads, follows the newest words, and finds a message. */
export { createViewportController, type ReadingPlace, type ViewportController } from "./reading/viewport.ts";
export { createWayToStart } from "./reading/wayToStart.ts";
