/** Samples a second that the speech service takes. */
const LIVE_AUDIO_RATE = 24_000;

/** Brings captured sound into the form that the speech service takes. */
export function toPcm16(samples: Float32Array, inRate: number, outRate = LIVE_AUDIO_RATE): Int16Array {
  const length = inRate === outRate ? samples.length : Math.floor((samples.length * outRate) / inRate);
  return Int16Array.from({ length }, (_, index) => {
    const position = (index * inRate) / outRate;
    const at = Math.floor(position);
    const left = samples[at] ?? 0;
    const right = samples[at + 1] ?? left;
    const value = Math.max(-1, Math.min(1, left + (right - left) * (position - at)));
    return Math.round(value * (value < 0 ? 32_768 : 32_767));
  });
}

/** Base64 of the samples, each with its low byte first. */
export function pcm16ToBase64(samples: Int16Array): string {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2));
  samples.forEach((sample, index) => bytes.setInt16(index * 2, sample, true));
  let binary = '';
  for (let index = 0; index < bytes.byteLength; index++) {
    binary += String.fromCodePoint(bytes.getUint8(index));
  }
  return btoa(binary);
}

/** How loud a piece of sound is, from 0 to 1. */
export function rmsOf(samples: Float32Array): number {
  if (samples.length === 0) return 0;
  return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
}
