/** What areas need that bring texts from elsewhere. */
export { createDocument } from "./catalog/create.ts";
