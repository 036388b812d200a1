import { buildPagesWhenNeeded } from "../../host/launcher/buildPages.ts";

/** Runs before the tests of a browser, which would else try the pages as they were built last. */
export default async function freshPages(): Promise<void> {
  if (!process.env["NORVANE_PAGES_DIR"]) await buildPagesWhenNeeded();
}
