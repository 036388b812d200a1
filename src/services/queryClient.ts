import { QueryClient, type QueryObserver } from "@tanstack/react-query";
import { ApiError } from "./api/error.ts";
import { registerResetAction } from "./resets.ts";

/** Long enough that moving between panes asks nothing again; events from the server mark entries stale sooner. */
const FRESH_MS = 30_000;

/** The server has understood the request and says no: it would say so again. */
const isFinal = (error: unknown) =>
  error instanceof ApiError && error.status >= 400 && error.status < 500 && error.status !== 429;

const isForGood = ({ options }: QueryObserver) => options.staleTime === Infinity;

/** The page's one cache of server answers. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: FRESH_MS,
      retry: (failures, error) => failures < 1 && !isFinal(error),
      // the host carries the requests: the browser's own idea of being online says nothing about them
      networkMode: "always",
    },
    mutations: { networkMode: "always" },
  },
});

registerResetAction("query-cache", "reset", () => queryClient.clear());
// answers that were asked for by the organisation's id
registerResetAction("query-cache", "organizationLost", (organizationId) =>
  queryClient.removeQueries({ predicate: ({ queryKey }) => queryKey.includes(organizationId) }),
);
// events that would have marked an answer stale may have been lost, and what could not be loaded comes by itself
registerResetAction("query-cache", "reconnected", () =>
  queryClient.invalidateQueries({
    predicate: ({ state, observers }) => state.status === "error" || !observers.some(isForGood),
  }),
);
