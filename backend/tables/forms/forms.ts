import { createPasswords } from "../../accounts/passwords.ts";
import type { BackendPart } from "../../core/backend.ts";
import { formPage } from "./formPage.ts";
import { publicFormRoutes } from "./publicRoutes.ts";
import { FORM_MIGRATIONS } from "./schema.ts";
import { formShareRoutes } from "./shareRoutes.ts";

interface FormOptions {
  passwordCost?: number | undefined;
  /** Where the built pages are, of which the form's own is one. */
  pagesDir?: string | undefined;
}

/** Tables get records from people who fill in a form, also without Norvane. */
export const forms =
  ({ passwordCost, pagesDir }: FormOptions): BackendPart =>
  (backend) => {
    backend.db.migrate("forms", FORM_MIGRATIONS);
    const passwords = createPasswords(passwordCost);
    formShareRoutes(backend, passwords);
    formPage(backend, pagesDir);
    return publicFormRoutes(backend, passwords);
  };
