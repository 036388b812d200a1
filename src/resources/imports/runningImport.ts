/** What the window remembers over a reload, as long as it follows an import. */
export const RUNNING_IMPORT = "feishu-import";
