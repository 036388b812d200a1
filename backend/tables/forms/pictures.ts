import type { FormConfig } from "#protocol/tables/form.ts";
import type { ViewConfig } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Admitted } from "../rights.ts";
import { FILE_CONTEXT } from "../schema.ts";

/** Makes pictures the table's that somebody has chosen for a form: they show to all who fill it in. */
export function claimFormPictures(
  { storage }: Backend,
  { who, table }: Admitted,
  config: ViewConfig | undefined,
) {
  const { cover_file_id, logo_file_id } = (config ?? {}) as FormConfig;
  for (const id of [cover_file_id, logo_file_id])
    if (id) storage.claim(id, who.userId, FILE_CONTEXT, table.id);
}
