import { rmsOf } from '../live/pcm16.ts';

const FFT_SIZE = 2048;
const INTERVAL_MS = 50;

export interface LevelMeter {
  /** The loudest moment so far. */
  readonly peak: number;
  stop: () => void;
}

/** Measures how loud a microphone is, to tell speech from silence. Null where that can't be measured. */
export function startLevelMeter(stream: MediaStream): LevelMeter | null {
  try {
    const context = new AudioContext();
    const source = context.createMediaStreamSource(stream);
    const analyser = context.createAnalyser();
    analyser.fftSize = FFT_SIZE;
    source.connect(analyser);

    const samples = new Float32Array(FFT_SIZE);
    let peak = 0;
    const measure = () => {
      analyser.getFloatTimeDomainData(samples);
      peak = Math.max(peak, rmsOf(samples));
    };
    const timer = setInterval(measure, INTERVAL_MS);
    return {
      get peak() {
        measure();
        return peak;
      },
      stop() {
        clearInterval(timer);
        source.disconnect();
        context.close().catch(() => {
          // Nothing listens to it any more.
        });
      },
    };
  } catch {
    return null;
  }
}
