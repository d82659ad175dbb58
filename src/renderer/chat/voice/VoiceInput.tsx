import { Mic, Square } from 'lucide-react';
import type { RefObject } from 'react';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { DictationOverlay } from './dictation/DictationOverlay.tsx';
import { useDictation } from './useDictation.ts';

interface VoiceInputProps {
  /** The text box that is dictated into. It and this must stand in the same positioned element. */
  textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** As it is drawn. */
  value: string;
  /** As it is, which another place may have changed when this one has gone. */
  getText: () => string;
  onChange: (text: string) => void;
  disabled?: boolean;
}

/** The button that starts and ends dictation. */
export function VoiceInput({ textareaRef, value, ...options }: VoiceInputProps) {
  const { preview, button, toggle } = useDictation(options);
  const isRecording = button.icon === 'stop';
  return (
    <>
      <IconButton
        icon={isRecording ? Square : Mic}
        label={button.label}
        pending={button.busy}
        disabled={button.disabled && !button.busy}
        aria-pressed={isRecording}
        onClick={toggle}
        className={isRecording ? 'bg-running-tint text-running-ink [&_.lucide]:fill-current' : undefined}
      />
      <DictationOverlay {...{ textareaRef, value, preview }} />
    </>
  );
}
