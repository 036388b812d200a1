import type { TurnSummary } from "../agent/timeline.ts";
import type { CheckpointPolicy } from "../host/checkpoint.ts";
import { get, post } from "./path.ts";

/** What the folders of a workspace were at some moment: the states themselves lie on the device that made them. */
export const SPACE_CHECKPOINT = {
  CREATE: post<SpaceCheckpoint, SpaceCheckpointRequest>`/collab/v1/space-checkpoint`,
  LIST: (spaceId: string) =>
    get<
      SpaceCheckpointPage,
      { limit?: number; offset?: number }
    >`/collab/v1/space-checkpoint/${spaceId}/list`,
  DETAIL: (checkpointId: string) =>
    get<SpaceCheckpointDetail>`/collab/v1/space-checkpoint/detail/${checkpointId}`,
};

export interface SpaceCheckpointRequest {
  space_id: string;
  /** The mark of the kept files; empty when no file was kept. */
  file_checkpoint_hash?: string;
  /** The conversation whose state of the folder that is; the workspace's own when absent. */
  file_checkpoint_folder?: string;
  agent_run_id?: string;
  /** "agent_turn_done" when absent. */
  trigger?: string;
  user_prompt?: string;
  anchor_session_id?: string;
  anchor_message_id?: string;
  checkpoint_policy?: CheckpointPolicy;
  diff_summary?: TurnSummary;
}

export interface SpaceCheckpoint extends SpaceCheckpointRequest {
  id: string;
  trigger: string;
  device_id: string | null;
  created_at: string;
}

export interface SpaceCheckpointPage {
  /** The checkpoints, the newest first. */
  data: SpaceCheckpoint[];
  total: number;
}

export interface SpaceCheckpointDetail extends SpaceCheckpoint {
  context: {
    agent_run_id: string | null;
    user_message_id: string | null;
    assistant_message_id: string | null;
  };
}
