/*
 * Checks and applies changes to a deck's name, theme and fonts. They are gathered into one record
 * and written through writePages in a single change, where a field left out is not mentioned.
 */
import { z } from "zod";
import { projectThemeToSlideTheme } from "#protocol/slides/record.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { oneLine } from "../../core/titles.ts";
import { slideFailure } from "../failures.ts";
import { writePages } from "../pages/writePages.ts";
import { storeFonts } from "./fonts.ts";

export const MAX_NAME_LENGTH = 200;

/**
 * Font bytes default to an empty string, by which storeFonts keeps the font already there under
 * the same name and style.
 */
export const fontsRequest = {
  embedded_fonts: z
    .array(
      z.object({
        name: z.string().min(1).max(200),
        style: z.enum(["regular", "bold", "italic", "bolditalic"]),
        format: z.string().max(20),
        data_base64: z.string().default(""),
      }),
    )
    .max(100)
    .optional(),
  theme_fonts: z
    .partialRecord(z.enum(["major_latin", "major_ea", "minor_latin", "minor_ea"]), z.string().max(200))
    .optional(),
};

export const updateRequest = z.object({
  name: z.string().optional(),
  theme: z.looseObject({}).optional(),
  ...fontsRequest,
});

/** Changes a deck's record. What is missing stays as it is. */
export async function updateProject(
  backend: Backend,
  who: Actor,
  id: string,
  { name, theme, ...fonts }: z.infer<typeof updateRequest>,
): Promise<void> {
  // An empty name is not a missing one: it reaches acceptName and is refused. This happens before
  // fonts are stored, so a bad name leaves no files behind.
  const meta = {
    ...(name !== undefined && { name: acceptName(name) }),
    ...(theme && { theme: projectThemeToSlideTheme(theme) }),
  };
  const stored = await storeFonts(backend, who, id, fonts as Parameters<typeof storeFonts>[3]);
  const change = { meta: { ...meta, ...(stored && { fonts: stored }) } };
  await writePages(backend, id, change, { who, origin: "save" });
}

/**
 * The length is measured after the name is put on one line, and exactly 200 still passes.
 */
export function acceptName(name: string): string {
  const accepted = oneLine(name);
  if (!accepted || accepted.length > MAX_NAME_LENGTH) throw slideFailure("NAME_REJECTED");
  return accepted;
}
