/** Pictures that people have put in while no server could take them, for all editors. */
export {
  dropPicture,
  findStored,
  isResting,
  isWaiting,
  keepPicture,
  noteStored,
  readFormerPicture,
  readWaitingPicture,
  restPicture,
} from "./blocks/images/waitingPictures.ts";
