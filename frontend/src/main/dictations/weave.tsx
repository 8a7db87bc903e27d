// The picture behind the home block: three layers of threads.

interface Layer {
  threads: number;
  colour: "ice" | "ink" | "white";
  /** `t` runs from 0 for the first thread to 1 for the last. */
  path(t: number): string;
}

const LAYERS: Layer[] = [
  {
    threads: 32,
    colour: "ice",
    path: (t) =>
      `M0 107C115 97 130 ${27 + 100 * t} 215 ${93 + 32 * t}S320 ${170 - 90 * t} 388 ${112 - 36 * t}S489 ${36 + 108 * t} 560 ${92 + 26 * t}`,
  },
  {
    threads: 32,
    colour: "ink",
    path: (t) =>
      `M-8 116C82 106 120 ${182 - 67 * t} 220 ${104 - 17 * t}S302 ${17 + 68 * t} 383 ${77 + 28 * t}S487 ${191 - 130 * t} 550 ${113 - 25 * t}`,
  },
  {
    threads: 10,
    colour: "white",
    path: (t) =>
      `M0 94C113 119 128 ${56 + 27 * t} 219 ${106 + 8 * t}S318 ${155 - 51 * t} 396 ${96 - 28 * t}S481 ${99 + 68 * t} 568 93`,
  },
];

/** From left to right: where, which colour, how opaque. */
const COLOURS: Record<Layer["colour"], [number, string, number][]> = {
  ink: [
    [0, "#33b9ff", 0],
    [0.29, "#36bafa", 1],
    [0.51, "#4f84ff", 1],
    [0.72, "#8160ff", 1],
    [0.89, "#aa8efb", 1],
    [1, "#8464fb", 0.32],
  ],
  ice: [
    [0, "#0bc9f7", 0],
    [0.25, "#2bcdff", 1],
    [0.56, "#357aff", 1],
    [0.78, "#6993ff", 1],
    [1, "#2bbffa", 0.32],
  ],
  white: [
    [0, "#fff", 0],
    [0.36, "#fff", 1],
    [0.72, "#fff", 1],
    [1, "#fff", 0.2],
  ],
};

export function Weave() {
  return (
    <svg className="weave" viewBox="0 0 540 200" preserveAspectRatio="none" aria-hidden="true">
      {Object.entries(COLOURS).map(([name, stops]) => (
        <linearGradient key={name} id={`weave-${name}`}>
          {stops.map(([offset, colour, opacity]) => (
            <stop key={offset} offset={offset} stopColor={colour} stopOpacity={opacity} />
          ))}
        </linearGradient>
      ))}
      {LAYERS.map(({ threads, colour, path }) => (
        <g key={colour} fill="none" stroke={`url(#weave-${colour})`}>
          {Array.from({ length: threads }, (_, thread) => {
            const t = thread / (threads - 1);
            const last = colour === "white";
            return (
              <path
                key={thread}
                d={path(t)}
                style={{ strokeWidth: last ? 0.85 : 0.92 }}
                opacity={last ? 0.72 : 0.32 + 0.43 * (2 * t - 1) ** 2}
              />
            );
          })}
        </g>
      ))}
    </svg>
  );
}
