/**
 * Turns the state of dictation into what the voice button shows, by the first case that applies:
 * starting, transcribing, no voice, then recording or idle.
 */
interface VoiceButtonState {
  icon: 'busy' | 'mic' | 'stop';
  label: string;
  disabled: boolean;
  busy: boolean;
}

interface VoiceButtonInput {
  isRecording: boolean;
  isStarting: boolean;
  /** What was said is being written down. */
  isPending: boolean;
  canUseVoice: boolean;
  disabled?: boolean;
}

export const VOICE_UNAVAILABLE_LABEL = 'Voice input needs a microphone';

export function deriveVoiceButtonState({
  isRecording,
  isStarting,
  isPending,
  canUseVoice,
  disabled = false,
}: VoiceButtonInput): VoiceButtonState {
  const busy = isStarting || isPending;
  // Goes before the check of canUseVoice, so a start under way is not labelled as a missing
  // microphone.
  if (isStarting) return { icon: 'busy', label: 'Starting microphone…', disabled: true, busy };
  if (isPending) return { icon: 'busy', label: 'Transcribing…', disabled: true, busy };
  if (!canUseVoice) return { icon: 'mic', label: VOICE_UNAVAILABLE_LABEL, disabled: true, busy };
  // Only these two leave disabled to the caller.
  return isRecording
    ? { icon: 'stop', label: 'Stop recording', disabled, busy }
    : { icon: 'mic', label: 'Voice input', disabled, busy };
}
