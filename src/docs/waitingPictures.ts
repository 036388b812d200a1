/** Pictures that people have put in while no server could take them, for all editors. */
export {
  dropPicture,
  isResting,
  isWaiting,
  keepPicture,
  readFormerPicture,
  readWaitingPicture,
  restPicture,
} from "./blocks/images/waitingPictures.ts";
