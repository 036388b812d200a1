import { cleanup, configure } from "@testing-library/react/pure";
import { afterEach } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

// What tests get for "@testing-library/react". Most draw nothing, and don't load it.
export * from "@testing-library/react/pure";

configure({ asyncUtilTimeout: PATIENCE_MS });
afterEach(cleanup);
