/** What areas need that bring tables from elsewhere. */
export { createFields, reorderFields, updateField } from "./catalog/changeFields.ts";
export { createTable } from "./catalog/createTable.ts";
export { writeRecords } from "./records/writeRecords.ts";
