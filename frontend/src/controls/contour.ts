// The moving outline around the indicator's words: four followers smooth the voice's level at
// different speeds, and their phases bend a circle.

class LevelFollower {
  level = 0;
  phase = 0;
  #inner = 0;

  constructor(
    readonly rise: number,
    readonly fall: number,
    readonly speed: number,
  ) {}

  step(target: number, seconds: number) {
    this.#inner = this.#approach(this.#inner, target, seconds);
    this.level = this.#approach(this.level, this.#inner, seconds);
    this.phase += seconds * this.speed * this.level * (0.42 + 1.07 * this.level);
  }

  #approach(value: number, target: number, seconds: number) {
    return approach(value, target, seconds, target > value ? this.rise : this.fall);
  }
}

function approach(value: number, target: number, seconds: number, constant: number) {
  return value + (target - value) * (1 - Math.exp(-seconds / constant));
}

export interface Frame {
  rim: string;
  echo: string;
  center: string;
  power: number;
  halo: number;
  tintAngle: number;
  glossAngle: number;
}

const { sin, cos, min, max, tanh, PI } = Math;
const POINTS = 80;
const degrees = (radians: number) => (radians * 180) / PI;

export class ContourAnimator {
  #slow = new LevelFollower(0.275, 0.36, 0.94);
  #bubble = new LevelFollower(0.133, 0.203, 1.72);
  #light = new LevelFollower(0.186, 0.27, 1.34);
  #wave = new LevelFollower(0.088, 0.153, 2.07);
  #tail = 0;

  get #body() {
    return 0.79 * this.#slow.level + 0.21 * this.#bubble.level;
  }

  /** Answers whether the outline still moves. */
  advance(rms: number, seconds: number): boolean {
    const target = rms / (rms + 0.014);
    for (const follower of [this.#slow, this.#bubble, this.#light, this.#wave])
      follower.step(target, seconds);
    this.#tail = approach(this.#tail, this.#body, seconds, 0.35);
    return target > 0 || max(this.#body, this.#tail) > 0.003;
  }

  /** `time` in seconds; without it the outline stands still. */
  frame(time?: number): Frame {
    const a = this.#body;
    const tail = this.#tail;
    const n = min(1, 1.16 * a + 0.19 * tail);
    const r = n * n * (3 - 2 * n);
    const o = ((time ?? 0) * PI) / 6 + 1.67;
    const l = 0.5 - 0.5 * cos(2 * o - 0.52);
    const d = time === undefined ? 0 : 1 - 0.93 * r;
    const s = 0.39 * sin(o + 0.22) + 0.19 * cos(2 * o + 0.7);
    const c = 0.76 * this.#slow.phase + 0.24 * this.#bubble.phase;
    const u = 1.24 * (0.67 * this.#wave.phase + 0.33 * c);
    const g = 0.64 * this.#light.phase;
    const w = 0.59 * this.#wave.level + 0.41 * this.#slow.level;
    const C = min(1, 1.32 * (0.45 * this.#light.level + 0.55 * tail));

    const outline = (m: number): string => {
      const y = c - 0.135 * m;
      const T = 0.66 * m;
      const M = 0.82 * sin(0.89 * y + 0.25);
      const F = 0.68 * cos(1.07 * y + 0.2);
      const x = u - 0.16 * m;
      const D = 0.94 * m;
      const f = a + (tail - a) * max(0, m) * 0.65;
      const ripple = (p: number, I: number, W: number) =>
        0.077 * cos(2 * p + 0.75 * sin(I) + 0.68 * W) +
        0.076 * sin(3 * p - 0.96 * I + 0.9 * W) +
        0.037 * sin(4 * p + 0.71 * I - 0.9 * W) +
        0.055 * cos(p + 0.6 * I) +
        W * (0.048 + 0.034 * cos(3 * p - 0.75 * I));
      const displacement = (p: number): number => {
        const z =
          0.084 * cos(p - 0.45) * sin(y + 0.32) +
          0.06 * sin(p + 0.3) * cos(0.73 * y) +
          0.134 * cos(2 * p + M + 0.35 * T) * cos(1.17 * y - 0.86) +
          0.087 * sin(3 * p + F + 0.55 * T - 0.45) * sin(0.87 * y + 0.9) +
          0.035 * cos(4 * p - 1.1 * y + 0.4 * T) +
          0.026 * T;
        const S =
          0.084 * sin(3 * p - x + 0.8 * D) +
          0.068 * cos(2 * p + 0.54 * x + 0.43 * D) +
          0.04 * sin(4 * p - 0.64 * x + 1.2 * D) +
          0.023 * sin(p - 0.9 * x) +
          0.02 * D;
        const H = 0.7 * ripple(p, g - 0.2 * m, m) - 0.615 * ripple(p, g, 0);
        const E = 0.59 * f * z + 1.1 * w * S + C * H;
        const V = E < 0 ? 13 : 4 + 4 * a;
        return V * tanh((43 * E) / V);
      };

      let path = "";
      for (let k = 0; k < POINTS; k++) {
        const q = (k * PI) / 40;
        const breath =
          2.33 * (l - 0.5) +
          0.35 * cos(2 * q - o) +
          0.19 * cos(3 * q + o) +
          (0.72 * m + 0.44 * sin(2 * q + o + 1.6 * m)) * (0.26 + 1.04 * l) +
          0.16 * sin(3 * q + o - 1.2 * m);
        const radius = 46 - 4 * a + (n > 0.0001 ? displacement(q) : 0) + 0.27 * m + d * breath;
        const point = `${(50 + radius * cos(q)).toFixed(2)} ${(50 + radius * sin(q)).toFixed(2)}`;
        path += (k ? "L" : "M") + point;
      }
      return path + "Z";
    };

    return {
      rim: outline(-0.66) + outline(0.84),
      echo: outline(-1.19) + outline(1.27),
      center: outline(0),
      power: n,
      halo: 0.08 * d * cos(2 * o),
      tintAngle: 21 * sin(0.86 * c) * a + (time === undefined ? 0 : degrees(s)),
      glossAngle: time === undefined ? 0 : degrees(o),
    };
  }
}

export const restFrame = new ContourAnimator().frame();

export const speakingFrame = (() => {
  const animator = new ContourAnimator();
  for (let step = 0; step < 90; step++) animator.advance(0.03, 1 / 60);
  return animator.frame();
})();
