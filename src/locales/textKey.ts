/**
 * The key of a text with its namespace ("settings:home.title"), for tables, properties and parameters that hold one.
 * The check of texts finds such keys where they are written, so a translator takes them from anywhere.
 */
export type TextKey = `${string}:${string}`;
