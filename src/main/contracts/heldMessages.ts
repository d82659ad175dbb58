import { service } from './service.ts';

/** Written by a run without anybody there. It waits on Home for the owner's yes. */
export interface HeldMessage {
  job: string;
  to: string[];
  input: unknown;
}

export interface HeldMessages {
  list(workspaceId: string): HeldMessage[];
}

export const heldMessages = service<HeldMessages>('the messages that wait for the owner');
