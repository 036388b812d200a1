import { z } from "zod";
import {
  RESCUE_BOARD,
  RESCUE_DIRECTIONS,
  type RescueGameState,
  type RescueMove,
  type RescueObstacle,
  WOOD_FOR_BRIDGE,
} from "#protocol/agent/rescue.ts";
import type { Tool } from "../contracts.ts";
import type { RescueGames } from "../rescueGames.ts";
import { ToolFailure } from "./failure.ts";

const revision = z.number().int().min(0).describe("Of the game, as the last answer says");

/** The tools by which an agent plays the forest rescue, one step at a time. */
export function rescueTools(games: Pick<RescueGames, "play">): Tool[] {
  const tool = <Input extends { revision?: number | undefined }>(
    name: string,
    description: string,
    input: z.ZodType<Input>,
    moveOf: (input: Input) => RescueMove,
  ): Tool<Input> => ({
    name,
    description,
    input,
    // it changes nothing but the game
    access: () => [{ kind: "object", name: "rescue", writes: false }],

    async run(given, { run }) {
      const { state, isOutdated } = await games.play(run.session, given.revision, moveOf(given));
      const now = describeGame(state);
      if (isOutdated)
        throw new ToolFailure(
          "tool_stale_read",
          `The game has gone on, and nothing was done. It is now: ${JSON.stringify(now)}`,
        );
      const { obstacle } = state.events.at(-1)!;
      if (obstacle)
        throw new ToolFailure("invalid_param_format", `${OBSTACLES[obstacle]} Revision: ${state.revision}.`);
      return { success: true, data: name === "rescue_observe" ? { ...now, board: BOARD } : now };
    },
  });

  return [
    tool(
      "rescue_observe",
      "Looks at the board of the forest rescue: always first.",
      z.object({ revision: revision.optional() }),
      () => ({ action: "observe" }),
    ),
    tool(
      "rescue_move",
      "Goes one cell in the forest rescue.",
      z.object({ direction: z.enum(RESCUE_DIRECTIONS), revision }),
      ({ direction }) => ({ action: "move", direction }),
    ),
    tool(
      "rescue_collect",
      "Picks up what lies in the robot's cell: one piece of wood, or the animal.",
      z.object({ revision }),
      () => ({ action: "collect" }),
    ),
    tool(
      "rescue_build_bridge",
      `Builds the bridge from ${WOOD_FOR_BRIDGE} pieces of wood, beside its place at the river.`,
      z.object({ revision }),
      () => ({ action: "build_bridge" }),
    ),
  ] as Tool[];
}

const { width, height, bridge, ...places } = RESCUE_BOARD;
const BOARD = {
  ...places,
  width,
  height,
  origin: "x 0 is at the left, y 0 at the top",
  river: `the whole column x ${bridge.x}; a bridge can stand at y ${bridge.y}`,
  goal: "bring the animal to the base",
};

function describeGame({ revision, players, playerId, bridgeBuilt, completed }: RescueGameState) {
  const { x, y, wood, carrying } = players[playerId]!;
  return { revision, robot: { x, y, wood, has_animal: carrying }, bridge_built: bridgeBuilt, completed };
}

const OBSTACLES: Record<RescueObstacle, string> = {
  not_observed: "Look at the board first, with rescue_observe.",
  border: "The forest ends there.",
  rock: "A rock is in the way.",
  river: "The river is in the way.",
  nothing_here: "Nothing lies here.",
  enough_wood: "The robot has enough wood.",
  too_little_wood: `A bridge needs ${WOOD_FOR_BRIDGE} pieces of wood.`,
  not_at_river: "The robot doesn't stand beside the bridge's place.",
  already_built: "The bridge stands already.",
  over: "The animal is safe, and the game is over.",
};
