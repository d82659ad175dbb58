/** The room that keeps the books takes mail as soon as the owner wants receipts in them. */
import { configureEmailChannel, getEmailChannel, setEmailChannelEnabled } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { bindPackSources } from '#main/rooms/setup/index.ts';
import {
  getRoomSession,
  listRoomRows,
  localProgramDefinition,
  roomRow,
} from '#main/rooms/definitions/index.ts';
import { selectedRoomQuickBooksBinding } from '#main/rooms/requests/index.ts';
import { switchRoomCaseQueue } from '../cases/refill.ts';

/** The ready-made room for the books, and the pack that brings it. */
const BOOKS_PROGRAM_ID = 'quickbooks';
const BOOKS_PACK_ID = 'quickbooks-accountant';

const NO_BOOKS =
  'QuickBooks is not connected, or there are several companies to choose from. The owner connects it under Settings > Connections, or chooses the company in the QuickBooks Accountant room, under Schedule.';
const NOBODY_THERE =
  'No room takes receipts yet. The owner has to ask for this once in a chat, which sets it up.';
const SWITCHED_OFF =
  'The owner has switched off the email of this room. They can switch it on again under Channels in the room’s details.';

const keepsBooks = (workspaceId: string, programId: string): boolean =>
  selectedRoomQuickBooksBinding(workspaceId, programId) !== undefined;

/** The room where it was asked for comes first, then one that takes receipts already. */
function roomWithBooks(workspaceId: string, askedIn: string | undefined): string | undefined {
  const rooms = listRoomRows(workspaceId)
    .map(({ programId }) => programId)
    .filter((programId) => keepsBooks(workspaceId, programId));
  return (
    rooms.find((programId) => programId === askedIn) ??
    rooms.find((programId) => getEmailChannel(workspaceId, programId)?.purpose === 'expense_intake') ??
    rooms[0]
  );
}

async function openReadyMadeRoom(workspaceId: string): Promise<string> {
  installSolutionPack(BOOKS_PACK_ID, workspaceId);
  getRoomSession(workspaceId, BOOKS_PROGRAM_ID);
  await bindPackSources(workspaceId, BOOKS_PROGRAM_ID);
  if (!keepsBooks(workspaceId, BOOKS_PROGRAM_ID)) throw refusal(NO_BOOKS);
  return BOOKS_PROGRAM_ID;
}

/** Gives the room its address for receipts and has it read what arrives. What the owner has switched off stays off. */
async function takeMail(workspaceId: string, programId: string, connectionId: string): Promise<void> {
  const room = roomRow(workspaceId, programId);
  if (!room) throw refusal('Open this room first.');
  const known = getEmailChannel(workspaceId, programId);
  if (known?.enabledAt && !known.enabled) throw refusal(SWITCHED_OFF);
  if (!known)
    await configureEmailChannel({ workspaceId, programId, agentId: room.executorAgentId, connectionId });
  if (!known?.enabled) setEmailChannelEnabled(workspaceId, programId, true);
  if (!room.queueAdopted) switchRoomCaseQueue(workspaceId, programId, true);
}

/** The connection to the mailbox that the room for receipts reads; none before it is set up. */
export function receiptsMailbox(workspaceId: string, askedIn?: string): string | undefined {
  const programId = roomWithBooks(workspaceId, askedIn);
  return programId && getEmailChannel(workspaceId, programId)?.connectionId;
}

/** Opens and sets up whatever is missing, if somebody is there who has asked for it. */
export async function openReceiptsRoom(
  workspaceId: string,
  {
    connectionId,
    askedIn,
    isAttended,
  }: { connectionId: string; askedIn?: string | undefined; isAttended: boolean },
): Promise<{ programId: string; name: string }> {
  const known = roomWithBooks(workspaceId, askedIn);
  if (!isAttended && !(known && getEmailChannel(workspaceId, known)?.enabled)) throw refusal(NOBODY_THERE);
  const programId = known ?? (await openReadyMadeRoom(workspaceId));
  await takeMail(workspaceId, programId, connectionId);
  return {
    programId,
    name: localProgramDefinition(workspaceId, programId)?.name ?? 'the room for the books',
  };
}
