import { blobToBase64 } from './dictation/blobToBase64.ts';
import { rmsOf } from './live/pcm16.ts';

interface Clip {
  audioBase64: string;
  mimeType: string;
  durationMs: number;
}

interface ClipRecording {
  /** Ends it. The level is null where it could not be measured. */
  stop: () => Promise<{ clip: Clip; peak: number | null }>;
  abort: () => void;
}

/** Records a microphone into one piece of sound. */
export function recordClip(stream: MediaStream): ClipRecording {
  const meter = startLevelMeter(stream);
  const recorder = new MediaRecorder(stream);
  const parts: Blob[] = [];
  const startedAt = performance.now();
  recorder.addEventListener('dataavailable', ({ data }) => parts.push(data));
  const ended = new Promise<void>((resolve) => recorder.addEventListener('stop', () => resolve()));
  recorder.start();

  const end = () => {
    if (recorder.state !== 'inactive') recorder.stop();
    const peak = meter?.peak ?? null;
    meter?.stop();
    return peak;
  };
  return {
    async stop() {
      const durationMs = Math.round(performance.now() - startedAt);
      const peak = end();
      await ended;
      const mimeType = recorder.mimeType || 'audio/webm';
      const audioBase64 = await blobToBase64(new Blob(parts, { type: mimeType }));
      return { clip: { audioBase64, mimeType, durationMs }, peak };
    },
    abort: () => void end(),
  };
}

const FFT_SIZE = 2048;
const INTERVAL_MS = 50;

interface LevelMeter {
  /** The loudest moment so far. */
  readonly peak: number;
  stop: () => void;
}

/** Measures how loud a microphone is, to tell speech from silence. Null where that can't be measured. */
function startLevelMeter(stream: MediaStream): LevelMeter | null {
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
