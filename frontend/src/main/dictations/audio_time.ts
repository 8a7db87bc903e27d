// Places in a recording, which are counted in samples, as times.

import { clock } from "../../texts/clock";

const SAMPLES_PER_SECOND = 16000n;

/** In whole seconds; less than one isn't called nothing. */
export function savedTime(samples: string, rate = SAMPLES_PER_SECOND): string {
  const count = BigInt(samples);
  return count > 0n && count < rate ? `< ${clock(1)}` : clock(Number(count / rate));
}

/** No sound of speech is so short: nobody misses it. */
export const isBlink = (samples: bigint, rate = SAMPLES_PER_SECOND) => samples * 10n < rate;

/** The whole seconds that something lies in. */
export const wholeSeconds = (start: string, end = start) => ({
  start: clock(Number(BigInt(start) / SAMPLES_PER_SECOND)),
  end: clock(Number((BigInt(end) + SAMPLES_PER_SECOND - 1n) / SAMPLES_PER_SECOND)),
});

const DIGITS = 7; // no sample needs more

export function exactTime(samples: string, language: string): string {
  const count = BigInt(samples);
  const rest = ((count % SAMPLES_PER_SECOND) * 10n ** BigInt(DIGITS)) / SAMPLES_PER_SECOND;
  const digits = String(rest).padStart(DIGITS, "0").replace(/0+$/, "");
  const point = new Intl.NumberFormat(language).format(1.5).replace(/\d/g, "");
  return clock(Number(count / SAMPLES_PER_SECOND)) + (digits && point + digits);
}
