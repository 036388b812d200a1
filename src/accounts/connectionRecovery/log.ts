/*
 * Gives the modules of connection recovery one logger under one name.
 */
import { createLogger } from "#src/services/log.ts";

export const log = createLogger("ConnectionRecovery");
