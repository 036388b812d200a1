/** For areas that bring texts from elsewhere. */
export { createDocument } from "./catalog/create.ts";
