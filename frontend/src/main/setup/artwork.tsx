// The band above each step: two bundles of threads that cross behind a round badge.

import type { ReactNode } from "react";

const COLOURS: [offset: number, colour: string, opacity: number][] = [
  [0, "#05bbfa", 0],
  [0.24, "#00afff", 1],
  [0.49, "#267aff", 1],
  [0.76, "#8d64fa", 1],
  [1, "#9765ff", 0],
];
const THREADS = 29;

function thread(bundle: number, t: number) {
  const s = bundle;
  const l = (s ? -1 : 1) * (t - 0.5);
  return (
    `M0 93C120 ${90 + 50 * l} 147 ${95 + 133 * l + 37 * s} 240 ${76 + 32 * l + 26 * s}` +
    `S357 ${49 - 142 * l} 465 ${112 + 42 * l - 40 * s}S602 ${98 - 147 * l} 740 92`
  );
}

export function Artwork({ children }: { children: ReactNode }) {
  return (
    <div className="setup-art" aria-hidden="true">
      <svg viewBox="0 0 740 180" preserveAspectRatio="none">
        <linearGradient id="setup-threads" gradientUnits="userSpaceOnUse" x2="740">
          {COLOURS.map(([offset, colour, opacity]) => (
            <stop key={offset} offset={offset} stopColor={colour} stopOpacity={opacity} />
          ))}
        </linearGradient>
        <g fill="none" stroke="url(#setup-threads)" style={{ strokeWidth: 0.86 }}>
          {[0, 1].map((bundle) =>
            Array.from({ length: THREADS }, (_, index) => {
              const t = index / (THREADS - 1);
              return (
                <path key={`${bundle}-${index}`} d={thread(bundle, t)} opacity={0.21 + 0.32 * t} />
              );
            }),
          )}
        </g>
      </svg>
      <div className="setup-badge">{children}</div>
    </div>
  );
}
