import { blobToBase64 } from './dictation/blobToBase64.ts';
import { startLevelMeter } from './dictation/startLevelMeter.ts';

export interface Clip {
  audioBase64: string;
  mimeType: string;
  durationMs: number;
}

export interface ClipRecording {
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
