// Places in a recording, which are counted in samples, as times.

export const SAMPLES_PER_SECOND = 16000n;

function clock(seconds: bigint): string {
  return `${seconds / 60n}:${String(seconds % 60n).padStart(2, "0")}`;
}

/** In whole seconds; the start of a recording isn't called nothing. */
export function savedTime(samples: string): string {
  const count = BigInt(samples);
  return count > 0n && count < SAMPLES_PER_SECOND
    ? `< ${clock(1n)}`
    : clock(count / SAMPLES_PER_SECOND);
}

const DIGITS = 7;

/** To seven digits, "≈" where there are more. */
export function exactTime(samples: string, language: string, rate = SAMPLES_PER_SECOND): string {
  const count = BigInt(samples);
  const seconds = clock(count / rate);
  const rest = (count % rate) * 10n ** BigInt(DIGITS);
  const digits = String(rest / rate)
    .padStart(DIGITS, "0")
    .replace(/0+$/, "");
  const point = new Intl.NumberFormat(language).format(1.5).replace(/\d/g, "");
  return (rest % rate ? "≈ " : "") + seconds + (digits && point + digits);
}
