/**
 * The forest rescue: a small game by which people learn how an agent acts through tools. What each move does is decided
 * here, so that the page, the host and the tests agree.
 */

interface Cell {
  x: number;
  y: number;
}

export const RESCUE_BOARD = {
  width: 9,
  height: 6,
  base: { x: 1, y: 4 },
  wood: { x: 2, y: 2 },
  /** The bridge's place: the river fills its whole column. */
  bridge: { x: 4, y: 3 },
  animal: { x: 7, y: 1 },
  rocks: [
    { x: 2, y: 4 },
    { x: 6, y: 2 },
    { x: 7, y: 4 },
  ],
} as const;

/** What a bridge is made of. */
export const WOOD_FOR_BRIDGE = 3;

export const RESCUE_DIRECTIONS = ["up", "down", "left", "right"] as const;
export type RescueDirection = (typeof RESCUE_DIRECTIONS)[number];

export type RescueMove =
  | { action: "observe" }
  | { action: "move"; direction: RescueDirection }
  | { action: "collect" }
  | { action: "build_bridge" };

/** Why a move has changed nothing. */
export type RescueObstacle =
  | "not_observed"
  | "border"
  | "rock"
  | "river"
  | "nothing_here"
  | "enough_wood"
  | "too_little_wood"
  | "not_at_river"
  | "already_built"
  | "over";

export interface RescueEvent {
  /** The revision of the game after the event. */
  revision: number;
  action: RescueMove["action"];
  direction?: RescueDirection;
  /** What was in the way; missing when the move has succeeded. */
  obstacle?: RescueObstacle;
}

interface RescuePlayer extends Cell {
  id: string;
  /** The pieces of wood that the player carries. */
  wood: number;
  /** Whether the player has the animal with them. */
  carrying: boolean;
}

export interface RescueGameState {
  version: 1;
  gameId: string;
  /** The game's revision, higher with each change. */
  revision: number;
  playerId: string;
  players: Record<string, RescuePlayer>;
  observed: boolean;
  woodCollected: boolean;
  bridgeBuilt: boolean;
  completed: boolean;
  moves: number;
  /** The last ones, the newest at the end. */
  events: RescueEvent[];
}

const MOST_EVENTS = 200;

export const createInitialRescueState = (gameId: string, playerId: string): RescueGameState => ({
  version: 1,
  gameId,
  revision: 0,
  playerId,
  players: { [playerId]: { id: playerId, ...RESCUE_BOARD.base, wood: 0, carrying: false } },
  observed: false,
  woodCollected: false,
  bridgeBuilt: false,
  completed: false,
  moves: 0,
  events: [],
});

/** How many of the three stages are done. */
export const rescueStageIndex = ({ completed, woodCollected, observed }: RescueGameState): number =>
  completed ? 3 : woodCollected ? 2 : observed ? 1 : 0;

/** The game after a move, which also remembers one that was in vain. */
export function playRescue(state: RescueGameState, move: RescueMove): RescueGameState {
  const result = act(state, move);
  const failed = typeof result === "string";
  const event: RescueEvent = {
    revision: state.revision + 1,
    action: move.action,
    ...(move.action === "move" && { direction: move.direction }),
    ...(failed && { obstacle: result }),
  };
  return {
    ...state,
    ...(!failed && result),
    revision: event.revision,
    events: [...state.events, event].slice(-MOST_EVENTS),
  };
}

function act(state: RescueGameState, move: RescueMove): Partial<RescueGameState> | RescueObstacle {
  const player = state.players[state.playerId]!;
  const change = (next: Partial<RescuePlayer>) => ({
    players: { ...state.players, [player.id]: { ...player, ...next } },
  });
  if (move.action === "observe") return { observed: true };
  if (state.completed) return "over";
  if (!state.observed) return "not_observed";

  if (move.action === "move") {
    const next = neighbour(player, move.direction);
    const obstacle = obstacleAt(next, state.bridgeBuilt);
    if (obstacle) return obstacle;
    const isHome = player.carrying && isSame(next, RESCUE_BOARD.base);
    return {
      ...change({ ...next, ...(isHome && { carrying: false }) }),
      moves: state.moves + 1,
      completed: isHome,
    };
  }
  if (move.action === "collect") {
    if (isSame(player, RESCUE_BOARD.animal) && !player.carrying) return change({ carrying: true });
    if (!isSame(player, RESCUE_BOARD.wood)) return "nothing_here";
    if (state.bridgeBuilt || player.wood >= WOOD_FOR_BRIDGE) return "enough_wood";
    const wood = player.wood + 1;
    return { ...change({ wood }), woodCollected: wood === WOOD_FOR_BRIDGE };
  }
  if (state.bridgeBuilt) return "already_built";
  const isThere = RESCUE_DIRECTIONS.some((direction) =>
    isSame(neighbour(player, direction), RESCUE_BOARD.bridge),
  );
  if (!isThere) return "not_at_river";
  if (player.wood < WOOD_FOR_BRIDGE) return "too_little_wood";
  return { ...change({ wood: 0 }), bridgeBuilt: true };
}

const STEPS: Record<RescueDirection, Cell> = {
  up: { x: 0, y: -1 },
  down: { x: 0, y: 1 },
  left: { x: -1, y: 0 },
  right: { x: 1, y: 0 },
};

const neighbour = ({ x, y }: Cell, direction: RescueDirection): Cell => ({
  x: x + STEPS[direction].x,
  y: y + STEPS[direction].y,
});

const isSame = (one: Cell, other: Cell) => one.x === other.x && one.y === other.y;

function obstacleAt(cell: Cell, bridgeBuilt: boolean): RescueObstacle | undefined {
  const { width, height, rocks, bridge } = RESCUE_BOARD;
  if (cell.x < 0 || cell.y < 0 || cell.x >= width || cell.y >= height) return "border";
  if (rocks.some((rock) => isSame(cell, rock))) return "rock";
  if (cell.x === bridge.x && !(bridgeBuilt && isSame(cell, bridge))) return "river";
  return undefined;
}

/** The kind of the tab in which the forest rescue is played. */
export const RESCUE_GAME = "rescue-game";

/** The id of the form by which people write to the agent that plays. */
export const RESCUE_GAME_PRESET_ID = "rescue-game-instruction";
