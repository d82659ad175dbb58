import { microphoneAccess, type MicrophoneStatus } from '#main/contracts/microphone.ts';
import { isProvided } from '#main/contracts/service.ts';

export interface MicAccess {
  granted: boolean;
  status: MicrophoneStatus;
}

/** To be asked before a recording: without permission it may be silent instead of failing. */
export async function ensureMicAccess(): Promise<MicAccess> {
  if (!isProvided(microphoneAccess)) return { granted: true, status: 'granted' };
  const status = microphoneAccess.getStatus();
  if (status !== 'not-determined') return { granted: status === 'granted', status };
  const granted = await microphoneAccess.ask();
  return { granted, status: granted ? 'granted' : 'denied' };
}
