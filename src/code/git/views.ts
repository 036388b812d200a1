export { ChangedFiles } from "./changedFiles.tsx";
export { GitPanel } from "./gitPanel.tsx";
