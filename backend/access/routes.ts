import type { BackendPart } from "../core/backend.ts";
import { createPasswords } from "../accounts/passwords.ts";
import { collaborators } from "./collaborators.ts";
import { leaving } from "./leaving.ts";
import { links } from "./links.ts";
import { accessRequests } from "./requests.ts";
import { ACCESS_MIGRATIONS } from "./schema.ts";

/** Who may do what with documents, tables, decks and files, by name and by link. */
export const access =
  ({ passwordCost }: { passwordCost?: number | undefined }): BackendPart =>
  (backend) => {
    backend.db.migrate("access", ACCESS_MIGRATIONS);
    collaborators(backend);
    accessRequests(backend);
    leaving(backend);
    return links(backend, createPasswords(passwordCost));
  };
