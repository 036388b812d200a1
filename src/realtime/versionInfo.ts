import { useEffect, useState } from "react";
import { type HealthAnswer, SYSTEM } from "#protocol/api/system.ts";
import { apiService } from "#src/services/api.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { getRuntimeConfig } from "#src/services/runtimeEndpointConfig.ts";

export interface VersionInfo {
  clientVersion: string;
  /** The commit of which the client was built: twelve hexadecimal digits, or empty outside a checkout. */
  clientSourceSha: string;
  /** The server's version; empty until it has answered. */
  serverVersion: string;
  serverSourceSha: string;
  serverAddress: string;
  serverLoading: boolean;
}

/** Which versions work together here. The server is asked whenever `enabled` becomes true. */
export function useVersionInfo(enabled: boolean): VersionInfo {
  const [server, setServer] = useState<HealthAnswer>();
  const [hasAnswered, setHasAnswered] = useState(false);
  useEffect(() => {
    if (!enabled) return;
    let isOver = false;
    const finish = (answer?: HealthAnswer) => {
      if (isOver) return;
      if (answer) setServer(answer);
      setHasAnswered(true);
    };
    // without an answer there is no version to show, and the indicator tells of the connection anyway
    apiService.call(SYSTEM.HEALTH).then(finish, () => finish());
    return () => {
      isOver = true;
      setHasAnswered(false);
    };
  }, [enabled]);

  return {
    clientVersion: buildEnvironment.BUILD_APP_VERSION,
    clientSourceSha: buildEnvironment.BUILD_GIT_COMMIT,
    serverAddress: getRuntimeConfig().apiOrigin,
    serverVersion: server?.release_version ?? "",
    serverSourceSha: server?.source_sha ?? "",
    serverLoading: enabled && !hasAnswered,
  };
}
