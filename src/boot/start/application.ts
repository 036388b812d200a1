/** All that the first screen needs, in one module: each module that is loaded by itself costs a request more. */
export * as errors from "#src/services/errorReporter.ts";
export * as i18n from "#src/services/i18n.ts";
export { queryClient } from "#src/services/queryClient.ts";
export { useUIStore } from "#src/shell/useUIStore.ts";
export { COLOR_SCHEMES } from "#src/ui/colorSchemes.ts";
export { notify } from "#src/ui/notify.ts";
export * as app from "#src/workbench/app.tsx";
export * as ground from "./ground.ts";
