/*
 * Runs spoken input for one text box, from the press of a button to words in the box. A press goes
 * through toggle, which starts or stops by the current phase. Starting opens the microphone, then
 * asks for a session and wraps either live transcription or a whole recording in the same stop and
 * abort pair, kept in a ref. What is thrown on the way, in starting or in stopping, ends in fail,
 * which shows the message and returns to idle.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { deriveVoiceButtonState } from './dictation/deriveVoiceButtonState.ts';
import { DictationWriter, type DictationWrite } from './dictation/DictationWriter.ts';
import { rmsOf } from './live/pcm16.ts';
import { startLiveTranscription } from './live/startLiveTranscription.ts';
import { recordClip } from './recordClip.ts';

interface DictationOptions {
  getText: () => string;
  onChange: (text: string) => void;
  disabled?: boolean;
}

/** A recording quieter than this holds no speech, and what a service makes out in it is invented. */
const SILENCE_RMS = 0.01;
const NOT_HEARD = 'Nothing was heard. Check that your microphone is on, then try again.';

interface Recording {
  /** Puts what was said into the text. */
  stop: () => Promise<void>;
  abort: () => void;
}

/**
 * Browsers reject getUserMedia with a NotFoundError when no input device exists. Other errors show
 * their own message, which is how the texts thrown further down reach the owner.
 */
const messageOf = (error: unknown): string => {
  if (error instanceof DOMException && error.name === 'NotFoundError') {
    return 'No microphone was found. Connect one, then try again.';
  }
  return error instanceof Error && error.message ? error.message : 'Voice input failed. Please try again.';
};

/** Turns speech into text of a text box: as it is spoken where the service can, else once it is complete. */
export function useDictation({ getText, onChange, disabled = false }: DictationOptions) {
  const { client } = api.useUtils();
  const [phase, setPhase] = useState<'idle' | 'starting' | 'recording' | 'pending'>('idle');
  const [preview, setPreview] = useState<DictationWrite | null>(null);
  const recording = useRef<Recording>(undefined);
  // Lets start notice, after its awaits, that the component was unmounted before there was a
  // recording to abort.
  const isGone = useRef(false);
  const box = useRef({ getText, setText: onChange });
  // Runs after every render, so a writer made renders ago still reads and writes through the
  // newest callbacks.
  useLayoutEffect(() => void (box.current = { getText, setText: onChange }));

  const end = () => {
    recording.current = undefined;
    setPreview(null);
    setPhase('idle');
  };
  const fail = (message: string) => {
    toast.error(message);
    end();
  };

  async function openMicrophone(): Promise<MediaStream> {
    const { granted } = await client.voice.ensureMicAccess.mutate();
    if (!granted) {
      throw new Error(
        'Tavrin may not use your microphone. Allow it in the privacy settings of your computer, then try again.',
      );
    }
    return navigator.mediaDevices.getUserMedia({ audio: true });
  }

  // If this throws, start stops the tracks. Once it returns, the recording has to release them.
  async function begin(stream: MediaStream): Promise<Recording> {
    const live = await client.voice.createLiveSession.mutate();
    const writer = new DictationWriter({
      getText: () => box.current.getText(),
      setText: (text) => box.current.setText(text),
    });
    // From here on, whatever else stands there was typed meanwhile.
    writer.write('');
    const release = () => stream.getTracks().forEach((track) => track.stop());
    if (live.mode === 'live') {
      const session = startLiveTranscription({
        ...live,
        stream,
        rms: rmsOf,
        onText: (spoken) => setPreview(writer.write(spoken)),
        onError(message) {
          release();
          fail(message);
        },
      });
      return {
        async stop() {
          const spoken = await session.stop();
          release();
          // A peak of 0.004 is below 0.01 and counts as silence. Live words may already stand in
          // the box by then, so this branch reverts before it throws.
          if (session.peakRms >= SILENCE_RMS) return void writer.write(spoken);
          writer.revert();
          throw new Error(NOT_HEARD);
        },
        abort() {
          session.abort();
          release();
        },
      };
    }
    if (live.refusal) throw new Error(live.refusal);
    const clip = recordClip(stream);
    return {
      async stop() {
        const { clip: recorded, peak } = await clip.stop();
        release();
        // A null peak means that the level could not be measured. Such a recording is transcribed,
        // not refused as silent.
        if (peak !== null && peak < SILENCE_RMS) throw new Error(NOT_HEARD);
        const { transcript } = await client.voice.transcribeAudio.mutate(recorded);
        writer.write(transcript);
      },
      abort() {
        clip.abort();
        release();
      },
    };
  }

  async function start(): Promise<void> {
    setPhase('starting');
    let stream: MediaStream | undefined;
    try {
      stream = await openMicrophone();
      const begun = await begin(stream);
      // The text box has gone meanwhile, and nobody could stop it any more.
      if (isGone.current) return begun.abort();
      recording.current = begun;
      setPhase('recording');
    } catch (error) {
      stream?.getTracks().forEach((track) => track.stop());
      fail(messageOf(error));
    }
  }

  async function stop(current: Recording): Promise<void> {
    setPhase('pending');
    try {
      await current.stop();
      end();
    } catch (error) {
      fail(messageOf(error));
    }
  }

  useEffect(() => {
    // Strict mode runs effect, cleanup and effect again on one mount. Without this reset the flag
    // would stay true and each start would abort itself.
    isGone.current = false;
    return () => {
      isGone.current = true;
      recording.current?.abort();
    };
  }, []);

  return {
    preview,
    button: deriveVoiceButtonState({
      isRecording: phase === 'recording',
      isStarting: phase === 'starting',
      isPending: phase === 'pending',
      canUseVoice: 'mediaDevices' in navigator,
      disabled,
    }),
    toggle(): void {
      // Presses while starting or pending do nothing, so two recordings cannot overlap.
      if (phase === 'idle') void start();
      else if (phase === 'recording' && recording.current) void stop(recording.current);
    },
  };
}
