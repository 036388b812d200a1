// npm run texts: writes the catalogs that the pages load from the sheets that people edit.
import { writeCatalogs } from "./catalogs.ts";

writeCatalogs();
