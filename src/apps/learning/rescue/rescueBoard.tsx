/*
 * The rescue game's state is drawn as one SVG, with no state kept here. The layout comes from the
 * protocol's board, and the game only decides what is shown on it and where the robot stands. SVG
 * paints in document order, so the ground comes first, then river, trees, rocks and bridge, and
 * the robot last, above everything. The figures are drawn in the coordinates of a single cell and
 * moved into place by a surrounding group.
 */
import { useTranslation } from "react-i18next";
import { RESCUE_BOARD, type RescueGameState } from "#protocol/agent/rescue.ts";

/**
 * The side of a cell in SVG units. The shapes below have their coordinates written out for 60, so
 * another value would move the cells apart without scaling what is in them.
 */
const CELL = 60;
const { width, height, base, wood, bridge, animal, rocks } = RESCUE_BOARD;
/**
 * Column 3, row 2 becomes translate(180 120). Fractions work too: the rescued animal sits 0.45 of
 * a cell, or 27 units, below the top of the base's cell.
 */
const at = ({ x, y }: { x: number; y: number }) => `translate(${x * CELL} ${y * CELL})`;

/** Where nothing happens. */
const TREES = [
  { x: 0, y: 0 },
  { x: 3, y: 0 },
  { x: 5, y: 5 },
  { x: 8, y: 3 },
  { x: 0, y: 5 },
];

/** The forest as it is now. */
export function RescueBoard({ game }: { game: RescueGameState }) {
  const { t } = useTranslation("context");
  // The game must have an entry for its playerId; the exclamation mark checks nothing at run time,
  // and the reads below need a player.
  const player = game.players[game.playerId]!;
  // The animal leaves its own cell as soon as it is carried; when the game is completed, it is
  // drawn smaller at the base instead.
  const isAnimalThere = !player.carrying && !game.completed;
  // While the pile is there, it loses as many logs as the player holds: with 1 in hand, slice(1)
  // leaves two of the three.
  const isWoodThere = !game.woodCollected && !game.bridgeBuilt;
  // The label counts from 1, so the cell at 0, 0 is read out as column 1, row 1. The robot is
  // moved by a CSS transform, which needs px, so that the transition can make it glide; the other
  // figures use the plain attribute.
  return (
    <svg
      role="img"
      aria-label={t("rescue.board", "机器人在第 {{x}} 列第 {{y}} 行", { x: player.x + 1, y: player.y + 1 })}
      viewBox={`0 0 ${width * CELL} ${height * CELL}`}
      className="w-full rounded-card border border-line"
    >
      <rect width="100%" height="100%" fill="#cfe5b6" />
      {Array.from({ length: width * height }, (_, index) => {
        // Turns the running index into column and row. On a board 9 wide, index 10 would be 1, 1
        // with an even sum and get a darker square, while index 11 would be 2, 1 and show the
        // background.
        const [x, y] = [index % width, Math.floor(index / width)];
        return (x + y) % 2 === 0 ? (
          <rect key={index} x={x * CELL} y={y * CELL} width={CELL} height={CELL} fill="#c4dda8" />
        ) : null;
      })}
      <rect x={bridge.x * CELL} width={CELL} height="100%" fill="#7fc0e6" />
      <path
        d={`M${bridge.x * CELL + 18} 20v60m22 30v70m-20 40v60`}
        stroke="#a9d8f2"
        strokeWidth="4"
        strokeLinecap="round"
      />
      {TREES.map((cell) => (
        <Tree key={`${cell.x} ${cell.y}`} cell={cell} />
      ))}
      {rocks.map((cell) => (
        <g key={`${cell.x} ${cell.y}`} transform={at(cell)}>
          <path d="M10 46l6-22 16-10 14 12 5 20z" fill="#8d9399" />
          <path d="M16 24l16-10 6 16z" fill="#a9afb5" />
        </g>
      ))}
      <g transform={at(bridge)}>
        {game.bridgeBuilt ? (
          [10, 22, 34, 46].map((y) => (
            <rect key={y} x="-4" y={y - 4} width="68" height="9" rx="2" fill="#a9713f" />
          ))
        ) : (
          <rect
            x="6"
            y="6"
            width="48"
            height="48"
            rx="6"
            fill="none"
            stroke="#3d7ea6"
            strokeWidth="2"
            strokeDasharray="6 5"
          />
        )}
      </g>
      <g transform={at(base)}>
        <path d="M12 28L30 12l18 16v22H12z" fill="#e7c98f" />
        <path d="M7 30L30 8l23 22" fill="none" stroke="#b4522d" strokeWidth="5" strokeLinecap="round" />
        <rect x="25" y="34" width="10" height="16" fill="#8a5a2b" />
      </g>
      {isWoodThere && (
        <g transform={at(wood)}>
          {[
            [12, 36],
            [30, 36],
            [21, 24],
          ]
            .slice(player.wood)
            .map(([x, y]) => (
              <g key={`${x}`}>
                <rect x={x} y={y} width="20" height="10" rx="5" fill="#a9713f" />
                <circle cx={x! + 5} cy={y! + 5} r="3" fill="#e3b887" />
              </g>
            ))}
        </g>
      )}
      {isAnimalThere && (
        <g transform={at(animal)}>
          <Animal />
        </g>
      )}
      {game.completed && (
        <g transform={at({ x: base.x, y: base.y + 0.45 })}>
          <g transform="translate(30 10) scale(.6)">
            <Animal />
          </g>
        </g>
      )}
      <g
        className="transition-transform duration-300 motion-reduce:transition-none"
        style={{ transform: `translate(${player.x * CELL}px, ${player.y * CELL}px)` }}
      >
        <Robot carrying={player.carrying} />
      </g>
    </svg>
  );
}

/**
 * Draws within its own cell and leaves the moving to the caller. A carried animal is halved and
 * shifted, which brings its middle from 30, 30 to 49, 43, the robot's lower right.
 */
function Robot({ carrying }: { carrying: boolean }) {
  return (
    <g>
      <path d="M30 14V7M12 34H6m42 0h6" stroke="#2b70a3" strokeWidth="4" strokeLinecap="round" />
      <circle cx="30" cy="6" r="3.5" fill="#d9822b" />
      <rect x="12" y="14" width="36" height="36" rx="10" fill="#4a90c8" />
      <rect x="17" y="19" width="26" height="17" rx="6" fill="#14233a" />
      <circle cx="25" cy="27" r="3" fill="#9bd0ff" />
      <circle cx="35" cy="27" r="3" fill="#9bd0ff" />
      {carrying && (
        <g transform="translate(34 28) scale(.5)">
          <Animal />
        </g>
      )}
    </g>
  );
}

/**
 * Shared by the wild, the carried and the rescued animal at scales of 1, 0.5 and 0.6, so a change
 * to the shape shows in all three.
 */
const Animal = () => (
  <g>
    <path d="M16 22l3-12 9 8zm28 0l-3-12-9 8z" fill="#c8703a" />
    <circle cx="30" cy="30" r="16" fill="#e08a4c" />
    <path d="M20 34q10 12 20 0q-10-6-20 0z" fill="#fff3e6" />
    <circle cx="24" cy="28" r="2.4" fill="#2a1c12" />
    <circle cx="36" cy="28" r="2.4" fill="#2a1c12" />
    <circle cx="30" cy="35" r="2.4" fill="#2a1c12" />
  </g>
);

/**
 * Unlike the robot and the animal, a tree puts itself into its cell, so it must not be wrapped in
 * another moved group.
 */
const Tree = ({ cell }: { cell: { x: number; y: number } }) => (
  <g transform={at(cell)}>
    <rect x="26" y="38" width="8" height="14" fill="#8a5a2b" />
    <path d="M30 6l18 34H12z" fill="#5e9a55" />
  </g>
);
