/** What windows and backend say to each other about smart tables: addresses first, then what they take and answer. */
export * from "./table/tables.ts";
export * from "./table/fields.ts";
export * from "./table/views.ts";
export * from "./table/records.ts";
export * from "./table/comments.ts";
export * from "./table/files.ts";
export * from "./table/queries.ts";
export * from "./table/history.ts";
export * from "./table/events.ts";
