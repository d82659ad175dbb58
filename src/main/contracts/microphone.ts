import { service } from './service.ts';

/** As the system names it; there may be more words for "no". */
export type MicrophoneStatus = 'granted' | 'not-determined' | 'denied' | 'restricted' | 'unknown';

/**
 * The system's own permission to record. To be provided where a recording without it would be silent; a
 * browser that draws the window asks for it by itself.
 */
export interface MicrophoneAccess {
  getStatus(): MicrophoneStatus;
  /** Shows the system's question; true when the owner agrees. */
  ask(): Promise<boolean>;
}

export const microphoneAccess = service<MicrophoneAccess>('the microphone');
