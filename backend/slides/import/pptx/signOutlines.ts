/*
 * Draws signs, ribbons, waves, gears and callouts as SVG path strings, found by preset name in
 * SIGN_OUTLINES. Each entry is a function of width, height and a reader of adjustments, which
 * gives the file's value or the standard one as a share, so 25,000 means 0.25. Shapes that differ
 * only in counts or standards come from makers such as waves, gear and ribbon, which return such a
 * function. Y grows downwards throughout, so angles turn clockwise.
 */
import { arcFrom, at } from "./arcs.ts";
import { ellipse, type Outline, type Point, polygon, shares } from "./outlines.ts";

/** An outline that is drawn on a grid of 21,600 by 21,600. */
const drawn = (points: string): Outline =>
  shares(
    ...points.split(" ").map((point): Point => {
      // The point 10800,5800 becomes 0.5 and about 0.27, shares that fit any size. A missing
      // number counts as 0.
      const [x = 0, y = 0] = point.split(",").map(Number);
      return [x / 21_600, y / 21_600];
    }),
  );

const waves =
  (count: number, standard: number): Outline =>
  (w, h, adjust) => {
    const top = adjust("adj1", standard) * h;
    // The control points lie this far above and below the resting line. A curve with such points
    // swings by about 0.29 of rise, or 0.96 of top, so the crest stays just inside the box: at a
    // height of 100 and 12,500, top is 12.5 and the swing about 12.
    const [rise, length] = [(top * 10) / 3, w / count];
    const all = Array.from({ length: count }, (_, place) => place * length);
    const there = all.map(
      (x) =>
        `C ${at(x + length / 3, top - rise)}, ${at(x + (length * 2) / 3, top + rise)}, ${at(x + length, top)}`,
    );
    const low = h - top;
    // The lower edge is drawn from right to left, so the waves come in reverse and each has its
    // control points swapped. That keeps it parallel to the upper edge, and the outline doesn't
    // cross itself with two waves.
    const back = all
      .toReversed()
      .map(
        (x) => `C ${at(x + (length * 2) / 3, low + rise)}, ${at(x + length / 3, low - rise)}, ${at(x, low)}`,
      );
    return `M ${at(0, top)} ${there.join(" ")} L ${at(w, low)} ${back.join(" ")} Z`;
  };

const gear =
  (teeth: number, standard: number): Outline =>
  (w, h, adjust, m) => {
    const tooth = adjust("adj1", standard) * m;
    const on = (turn: number, inset: number): Point => {
      // One turn is one tooth, counted from the top: with six teeth, turn 1 lies 60 degrees
      // clockwise from there.
      const angle = (2 * Math.PI * turn) / teeth - Math.PI / 2;
      return [w / 2 + (w / 2 - inset) * Math.cos(angle), h / 2 + (h / 2 - inset) * Math.sin(angle)];
    };
    // Five points a tooth: up from the foot at -0.22 to the rim at -0.13, along it, down again at
    // 0.22, and on to the middle of the gap at 0.5. Six teeth make 30 points. Within this
    // callback, at is the number of the tooth and hides the imported function.
    return polygon(
      ...Array.from({ length: teeth }, (_, at) => [
        on(at - 0.22, tooth),
        on(at - 0.13, 0),
        on(at + 0.13, 0),
        on(at + 0.22, tooth),
        on(at + 0.5, tooth),
      ]).flat(),
    );
  };

const sun: Outline = (w, h, adjust) => {
  // The radius of the disc, as a share of the sides: 0.25 by default. The rays then have their
  // base at about 0.298 and are 0.072 wide to either side, which leaves a gap between them and the
  // disc.
  const size = 0.5 - adjust("adj", 25_000);
  const foot = 0.5 - 0.75 * (0.5 - size * 0.924);
  const half = 0.375 - 0.75 * (0.5 - size * 0.3827);
  const rays = Array.from({ length: 8 }, (_, step) => {
    const [cos, sin] = [Math.cos((step * Math.PI) / 4), Math.sin((step * Math.PI) / 4)];
    // Turns a point of the ray by steps of 45 degrees before it is scaled by w and h, so that in a
    // box that isn't square the rays stretch along with the disc.
    const point = (along: number, aside: number): Point => [
      w * (0.5 + along * cos - aside * sin),
      h * (0.5 + along * sin + aside * cos),
    ];
    return polygon(point(0.5, 0), point(foot, half), point(foot, -half));
  });
  return `${rays.join(" ")} ${ellipse(w / 2, h / 2, w * size, h * size)}`;
};

/** A ring and a bar across it. */
const noSmoking: Outline = (w, h, adjust, m) => {
  const ring = adjust("adj", 18_750) * m;
  // A ring thicker than half a side would give negative radii; at 0 the hole just closes.
  const [rx, ry] = [Math.max(0, w / 2 - ring), Math.max(0, h / 2 - ring)];
  const slope = Math.atan2(h, w);
  const [across, down] = [rx * Math.sin(slope), ry * Math.cos(slope)];
  const [towards, bar] = [
    Math.atan2(across, down),
    Math.asin(Math.min(1, ring / 2 / Math.hypot(across, down))),
  ];
  const holes = [0, Math.PI].map((turn) => {
    // Each hole is what remains of the inner ellipse on one side of the bar, an arc closed by a
    // straight line. In that square it sweeps 180 - 2 * 17.5, about 145 degrees, and the second
    // hole lies half a turn further.
    const [from, sweep] = [towards + turn + Math.PI - bar, Math.PI - 2 * bar];
    const start: Point = [w / 2 + rx * Math.cos(from), h / 2 + ry * Math.sin(from)];
    const inDegrees = (angle: number) => (angle * 180) / Math.PI;
    return `M ${at(...start)} ${arcFrom(start, [rx, ry], inDegrees(from), -inDegrees(sweep)).path} Z`;
  });
  return `${ellipse(w / 2, h / 2, w / 2, h / 2)} ${holes.join(" ")}`;
};

const mathMultiply: Outline = (w, h, adjust, m) => {
  const half = (adjust("adj1", 23_520) * m) / 2;
  const [reach, slope] = [Math.hypot(w, h) * 0.26, Math.atan2(h, w)];
  const [cos, sin] = [Math.cos(slope), Math.sin(slope)];
  // One corner at the end of an arm: x and y choose the arm, side the corner. Side 1 lies further
  // out across and nearer to the middle in height, -1 the other way round.
  const end = (x: 1 | -1, y: 1 | -1, side: 1 | -1): Point => [
    w / 2 + x * (reach * cos + side * half * sin),
    h / 2 + y * (reach * sin - side * half * cos),
  ];
  // Goes clockwise from the upper left arm, with a notch between two arms where their edges meet
  // on a middle axis. Both sides must be above 0, or dividing by sin or cos sends a notch to
  // infinity.
  return polygon(
    end(-1, -1, 1),
    end(-1, -1, -1),
    [w / 2, h / 2 - half / cos],
    end(1, -1, -1),
    end(1, -1, 1),
    [w / 2 + half / sin, h / 2],
    end(1, 1, 1),
    end(1, 1, -1),
    [w / 2, h / 2 + half / cos],
    end(-1, 1, -1),
    end(-1, 1, 1),
    [w / 2 - half / sin, h / 2],
  );
};

const bar = (w: number, from: number, to: number) =>
  polygon([w * 0.1325, from], [w * 0.8675, from], [w * 0.8675, to], [w * 0.1325, to]);

const mathEqual: Outline = (w, h, adjust) => {
  // The gap is halved because each bar keeps its part from the middle. At a height of 100 the bars
  // reach from 20.6 to 44.1 and from 55.9 to 79.4.
  const [thick, gap] = [adjust("adj1", 23_520) * h, (adjust("adj2", 11_760) * h) / 2];
  return `${bar(w, h / 2 - gap - thick, h / 2 - gap)} ${bar(w, h / 2 + gap, h / 2 + gap + thick)}`;
};

const ribbon =
  (isRaised: boolean): Outline =>
  (w, h, adjust) => {
    // The second adjustment is the width of the middle panel, so left is what remains on either
    // side: at 50,000 and a width of 200 it is 50.
    const [step, left] = [adjust("adj1", 16_667) * h, (w * (1 - adjust("adj2", 50_000))) / 2];
    const fold = w / 8;
    const points: Point[] = [
      [0, step],
      [left, step],
      [left, 0],
      [w - left, 0],
      [w - left, step],
      [w, step],
      [w - fold, (h + step) / 2],
      [w, h],
      [w - left - fold, h],
      [w - left - fold, h - step],
      [left + fold, h - step],
      [left + fold, h],
      [0, h],
      [fold, (h + step) / 2],
    ];
    // The points describe the raised form, whose middle panel touches the top edge; the other one
    // is the same, turned upside down.
    return polygon(...points.map(([x, y]): Point => [x, isRaised ? y : h - y]));
  };

/** A box, and a line that leads to what it is about. */
const lineCallout =
  (...standard: number[]): Outline =>
  (w, h, adjust) => {
    const values = standard.map((value, place) => adjust(`adj${place + 1}`, value));
    // The values come in pairs with the height first: 18,750 and -8,333 on 200 by 100 give the
    // point (-16.7, 18.75), left of the box. The number of values must therefore be even.
    const points = Array.from({ length: values.length / 2 }, (_, place) =>
      at(values[2 * place + 1]! * w, values[2 * place]! * h),
    );
    return `${polygon([0, 0], [w, 0], [w, h], [0, h])} M ${points.join(" L ")}`;
  };
const [ONE_LINE, TWO_LINES, THREE_LINES] = [
  lineCallout(18_750, -8_333, 112_500, -38_333),
  lineCallout(18_750, -8_333, 18_750, -16_667, 112_500, -46_667),
  lineCallout(18_750, -8_333, 18_750, -16_667, 100_000, -16_667, 112_963, -8_333),
];

/** What isn't a plain shape: pictures, signs, ribbons and bubbles. */
export const SIGN_OUTLINES: Readonly<Record<string, Outline>> = {
  sun,
  noSmoking,
  mathMultiply,
  mathEqual,
  mathNotEqual: (w, h, adjust) => {
    const [thick, gap] = [adjust("adj1", 23_520) * h, (adjust("adj3", 11_760) * h) / 2];
    // no two pieces lie on each other: some programs would leave a hole there
    const slash = (from: number, to: number) => {
      // The left edge of the slash at height y. It leans to the right at the top: with a height of
      // 100 it is shifted by 18.2 at y = 0 and by nothing extra in the middle.
      const x = (y: number) => w / 2 - thick / 2 + 0.364 * (h / 2 - y);
      return polygon([x(from), from], [x(from) + thick, from], [x(to) + thick, to], [x(to), to]);
    };
    const [top, low] = [h / 2 - gap, h / 2 + gap];
    const bars = `${bar(w, top - thick, top)} ${bar(w, low, low + thick)}`;
    return `${bars} ${slash(0, top - thick)} ${slash(top, low)} ${slash(low + thick, h)}`;
  },
  mathDivide: (w, h, adjust) => {
    const [half, gap, dot] = [
      (adjust("adj1", 23_520) * h) / 2,
      adjust("adj2", 5_880) * h,
      adjust("adj3", 11_760) * h,
    ];
    // From the middle of the bar to the middle of a dot. With a height of 100 that is 11.76 + 5.88
    // + 11.76 = 29.4, so the dots sit at 20.6 and 79.4.
    const away = half + gap + dot;
    const dots = [h / 2 - away, h / 2 + away].map((y) => ellipse(w / 2, y, dot, dot));
    return `${bar(w, h / 2 - half, h / 2 + half)} ${dots.join(" ")}`;
  },
  moon: (w, h, adjust) => {
    const inner = w * (1 - adjust("adj", 50_000));
    // The outer arc runs from the lower right corner by way of the left edge to the upper right
    // one, and the flatter inner arc leads back. A larger adjustment makes inner smaller and the
    // moon thicker.
    return `M ${at(w, h)} ${arcFrom([w, h], [w, h / 2], 90, 180).path} ${arcFrom([w, 0], [inner, h / 2], 270, -180).path} Z`;
  },
  smileyFace: (w, h, adjust) => {
    // The ends of the mouth lie half a bend above low, and its curve reaches half a bend below it,
    // as a quadratic curve goes only halfway to its control point. A negative value turns the
    // mouth down.
    const [bend, low] = [adjust("adj", 4_653) * h * 2, h * 0.7655];
    const eyes = [0.3453, 0.6547].map((x) => ellipse(w * x, h * 0.3495, w * 0.0521, h * 0.0521));
    const [left, middle, right] = [
      at(w * 0.23, low - bend / 2),
      at(w / 2, low + bend * 1.5),
      at(w * 0.77, low - bend / 2),
    ];
    // there and back again, so that it is only a line
    const mouth = `M ${left} Q ${middle}, ${right} Q ${middle}, ${left}`;
    return `${ellipse(w / 2, h / 2, w / 2, h / 2)} ${eyes.join(" ")} ${mouth}`;
  },
  funnel: (w, h) => {
    // On 200 by 100 both are 25: the rim arches from (0, 25) over the top edge to (200, 25), and
    // the spout is a half circle from (125, 75) to (75, 75) that touches the bottom.
    const [rim, spout] = [h / 4, w / 8];
    const top = arcFrom([0, rim], [w / 2, rim], 180, 180).path;
    const bottom = arcFrom([w / 2 + spout, h - spout], [spout, spout], 0, 180).path;
    return `M ${at(0, rim)} ${top} L ${at(w / 2 + spout, h - spout)} ${bottom} Z`;
  },
  gear6: gear(6, 15_000),
  gear9: gear(9, 10_000),
  wave: waves(1, 12_500),
  doubleWave: waves(2, 6_250),
  flowChartPunchedTape: waves(1, 10_000),
  ribbon: ribbon(false),
  ribbon2: ribbon(true),
  ellipseRibbon: ribbon(false),
  ellipseRibbon2: ribbon(true),
  irregularSeal1: drawn(
    "10800,5800 14522,0 14155,5325 18380,4457 16702,7315 21097,8137 17607,10475 21600,13290 16837,12942 18145,18095 14020,14457 13247,19737 10532,14935 8485,21600 7715,15627 4762,17617 5667,13937 135,14587 3722,11775 0,8615 4627,7617 370,2295 7312,6320 8352,2295",
  ),
  irregularSeal2: drawn(
    "11462,4342 14790,0 14525,5777 18007,3172 16380,6532 21600,6645 16985,9402 18270,11290 16380,12310 18877,15632 14640,14350 14942,17370 12180,15935 11612,18842 9872,17370 8700,19712 7527,18125 4917,21600 4805,18240 1285,17825 3330,15370 0,12877 3935,11592 1172,8270 5372,7817 4502,3625 8550,6382 9722,1887",
  ),
  borderCallout1: ONE_LINE,
  accentBorderCallout1: ONE_LINE,
  borderCallout2: TWO_LINES,
  accentBorderCallout2: TWO_LINES,
  borderCallout3: THREE_LINES,
  accentBorderCallout3: THREE_LINES,
};
