import { service } from './service.ts';

/** Written by a run without anybody there. It waits on Home for the owner's yes. */
export interface HeldMessage {
  job: string;
  to: string[];
  input: unknown;
}

/** Asked by a run without anybody there. It waits on Home for the owner's answer. */
export interface HeldQuestion {
  id: string;
  job: string;
  question: string;
  /** A stranger's words may stand in it. */
  isOutside: boolean;
}

export interface HeldMessages {
  list(workspaceId: string): HeldMessage[];
  questions(workspaceId: string): HeldQuestion[];
}

export const heldMessages = service<HeldMessages>(
  'what jobs have written and asked, and the owner has not decided',
);
