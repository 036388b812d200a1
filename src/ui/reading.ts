/** For lists of messages: holds the place where somebody reads, follows the newest words, and finds a message. */
export { createViewport, type ReadingPlace, type Viewport } from "./reading/viewport.ts";
export { createWayToStart } from "./reading/wayToStart.ts";
