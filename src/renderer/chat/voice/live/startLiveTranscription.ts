import { isRecord } from '#shared/isRecord.ts';
import {
  EMPTY_LIVE_TRANSCRIPT,
  isEmptyCommit,
  isLiveTranscriptSettled,
  liveTranscriptText,
  reduceLiveTranscript,
} from './liveTranscript.ts';
import { pcm16ToBase64, toPcm16 } from './pcm16.ts';

const REALTIME_URL = 'wss://api.openai.com/v1/realtime?intent=transcription';
const KEY_PROTOCOL = 'openai-insecure-api-key.';
/** The last words come within a second or two, or not at all. */
const FINAL_TIMEOUT_MS = 6000;

interface LiveTranscriptionOptions {
  /** For this session only, and short-lived. */
  clientSecret: string;
  /** What the service is to do, passed on as it came with the secret. */
  session: Record<string, unknown>;
  stream: MediaStream;
  /** Takes all that was said so far, whenever it changes. */
  onText: (text: string) => void;
  /** The session has ended with a message for the owner. */
  onError: (message: string) => void;
  /** How loud a piece of sound is. */
  rms: (samples: Float32Array) => number;
}

interface LiveTranscription {
  /** The loudest piece so far. */
  readonly peakRms: number;
  /** Ends it and answers all that was said. Never fails. */
  stop: () => Promise<string>;
  abort: () => void;
}

/** Has speech written down while it is spoken. The sound goes from this window to the service. */
export function startLiveTranscription(options: LiveTranscriptionOptions): LiveTranscription {
  const { clientSecret, session, stream, onText, onError, rms } = options;
  let state = EMPTY_LIVE_TRANSCRIPT;
  let peakRms = 0;
  let isClosed = false;
  let isStopping = false;
  /** How much was complete when the owner stopped; the last words come on top, unless there were none. */
  let committedBefore = 0;
  let hasNoLastWords = false;
  let resolveStop: ((text: string) => void) | undefined;
  let finalTimer: ReturnType<typeof setTimeout> | undefined;
  const queue: object[] = [];

  const socket = new WebSocket(REALTIME_URL, ['realtime', KEY_PROTOCOL + clientSecret]);
  const write = (message: object) => socket.send(JSON.stringify(message));
  const send = (message: object) => {
    if (socket.readyState === WebSocket.OPEN) write(message);
    else if (socket.readyState === WebSocket.CONNECTING) queue.push(message);
  };

  const endCapture = captureAudio(stream, (samples, rate) => {
    if (isStopping) return;
    peakRms = Math.max(peakRms, rms(samples));
    send({ type: 'input_audio_buffer.append', audio: pcm16ToBase64(toPcm16(samples, rate)) });
  });
  let isCapturing = true;
  const tearDown = () => {
    if (isCapturing) endCapture();
    isCapturing = false;
  };

  function finish(): void {
    if (isClosed) return;
    isClosed = true;
    clearTimeout(finalTimer);
    tearDown();
    socket.close();
    resolveStop?.(liveTranscriptText(state));
  }

  socket.addEventListener('open', () => {
    write({ type: 'session.update', session });
    queue.splice(0).forEach(write);
  });
  socket.addEventListener('message', ({ data }) => {
    const event = parse(data);
    if (!event || isClosed) return;
    const before = liveTranscriptText(state);
    state = reduceLiveTranscript(state, event);
    const text = liveTranscriptText(state);
    if (text !== before) onText(text);

    if (state.error !== null) {
      const { error } = state;
      state = { ...state, error: null };
      if (!isStopping) onError(error);
      return finish();
    }
    if (!isStopping) return;
    hasNoLastWords ||= event.type === 'error' && isEmptyCommit(event);
    const isComplete = hasNoLastWords || state.committed.length > committedBefore;
    if (isComplete && isLiveTranscriptSettled(state)) finish();
  });
  socket.addEventListener('error', () => {
    if (!isClosed && !isStopping) onError('Lost the connection to live transcription.');
    finish();
  });
  socket.addEventListener('close', () => {
    if (!isClosed && !isStopping) onError('Lost the connection to live transcription.');
    finish();
  });

  return {
    get peakRms() {
      return peakRms;
    },
    stop() {
      if (isClosed) return Promise.resolve(liveTranscriptText(state));
      return new Promise((resolve) => {
        resolveStop = resolve;
        isStopping = true;
        committedBefore = state.committed.length;
        tearDown();
        send({ type: 'input_audio_buffer.commit' });
        finalTimer = setTimeout(finish, FINAL_TIMEOUT_MS);
      });
    },
    abort() {
      isStopping = true;
      finish();
    },
  };
}

function parse(data: unknown): Record<string, unknown> | undefined {
  try {
    const event: unknown = JSON.parse(String(data as string));
    return isRecord(event) ? event : undefined;
  } catch {
    return undefined;
  }
}

const BLOCK_FRAMES = 4096;

/** Hands on the sound of a stream as it comes, with its rate. What it answers ends that. */
function captureAudio(
  stream: MediaStream,
  onBlock: (samples: Float32Array, rate: number) => void,
): () => void {
  const context = new AudioContext();
  const source = context.createMediaStreamSource(stream);
  const processor = context.createScriptProcessor(BLOCK_FRAMES, 1, 1);
  // A node only works while it leads to the speakers, which must stay silent.
  const silence = context.createGain();
  silence.gain.value = 0;
  processor.onaudioprocess = ({ inputBuffer }) => onBlock(inputBuffer.getChannelData(0), context.sampleRate);
  source.connect(processor).connect(silence).connect(context.destination);

  return () => {
    processor.onaudioprocess = null;
    for (const node of [source, processor, silence]) node.disconnect();
    context.close().catch(() => {
      // Nothing listens to it any more.
    });
  };
}
