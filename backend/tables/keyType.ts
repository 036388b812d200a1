import { z } from "zod";

/** Whether cells go by the ids or the names of their fields. Programs write `field_key_type` or `fieldKeyType`. */
export const inEitherSpelling = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((sent) => {
    const { field_key_type, fieldKeyType } = (sent ?? {}) as Record<string, unknown>;
    const type = field_key_type ?? fieldKeyType;
    return type === undefined ? sent : { ...(sent as object), field_key_type: type, fieldKeyType: type };
  }, schema);
