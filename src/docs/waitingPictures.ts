/** Pictures that people have put in while no server could take them, for all editors. */
export { dropPicture, isWaiting, keepPicture, readWaitingPicture } from "./blocks/images/waitingPictures.ts";
