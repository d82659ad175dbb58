import { emailHandoffTargets } from '#main/programs/expenses/index.ts';
import type { InboxMailbox } from '../ledger/rows.ts';

export interface HandoffRoom {
  /** Its program's. */
  id: string;
  name: string;
}

export type SendTarget = ReturnType<typeof emailHandoffTargets>[number];

/** The other rooms that take mail of this mailbox, whether their link to it works or not. */
export function inboxSendTargets({ workspaceId, programId, account }: InboxMailbox): SendTarget[] {
  return emailHandoffTargets(workspaceId, account).filter((room) => room.programId !== programId);
}

/** The rooms to which a mail of this mailbox can be sent. */
export const inboxHandoffRooms = (mailbox: InboxMailbox): HandoffRoom[] =>
  inboxSendTargets(mailbox)
    .filter(({ needsLink }) => !needsLink)
    .map(({ programId, name }) => ({ id: programId, name }));
