import { z } from "zod";

/** What a browser calls a kind of file; it goes out again as a header. */
export const contentType = z
  .string()
  .toLowerCase()
  .max(200)
  .regex(/^[\w.+-]+\/[\w.+-]+(;[ -~]*)?$/);
