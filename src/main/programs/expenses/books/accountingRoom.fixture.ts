/*
 * Sets up test data for booking expenses: a room with a verified QuickBooks connection, and
 * expense cards to go with it. The connection has to be there before addAccountingRoom() runs,
 * since that only selects and verifies it under a fixed id. In addExpense(), `candidate` changes
 * single fields of the expense, while `fields` is applied last to the card, so an
 * `expenseCandidate` given there replaces the whole expense.
 */
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import {
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from '#main/rooms/setup/index.ts';
import { addSetup, capabilityOf, planOf } from '#main/rooms/setup/setup.fixture.ts';
import { upsertProgramSourceBinding } from '#main/rooms/setup/sources.ts';
import { candidateOf } from '#shared/expenses/expense.fixture.ts';
import type { ExpenseCandidate } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { QUICKBOOKS_CONNECTION as connectionId } from '#tests/support/standIns/connectQuickbooks.ts';
import { FIRST_SIGN_IN } from '#tests/support/standIns/quickbooksStandIn.ts';

/** An opened room whose accepted setup has verified the connection of `connectQuickbooks()`. */
export async function addAccountingRoom(programId = 'accounts') {
  const integrationId = 'quickbooks';
  // The room's definition and its setup share this one plan, so both require the same capability.
  const operationalPlan = planOf({ requiredCapabilities: [capabilityOf(integrationId)] });
  const room = addRoom({ programId, definition: { operationalPlan } });
  const setup = { ...addSetup(operationalPlan, programId), integrationId };
  // Selected first, because the verification below is not handed the connection id.
  selectProgramRoomSetupConnection({ ...setup, connectionId });
  await verifyProgramRoomSetupConnection(setup);
  // The integration id doubles as the key of the source.
  upsertProgramSourceBinding({ ...room, sourceKey: integrationId, integrationId, connectionId });
  return room;
}

/** A card at revision 1 that the stand-in's books would take. */
export const addExpense = (
  { workspaceId, programId }: { workspaceId: string; programId: string },
  candidate: Partial<ExpenseCandidate> = {},
  fields: Partial<RoomResult> = {},
): string =>
  addCard(workspaceId, programId, {
    workType: 'expense_candidate',
    title: "Expense: O'Brien Paper",
    finding: '',
    source: { kind: 'provided', reference: 'receipt', label: 'Receipt', excerpt: '' },
    expenseCandidate: candidateOf({
      companyId: FIRST_SIGN_IN.QUICKBOOKS_REALM_ID,
      vendor: "O'Brien Paper",
      vendorRef: { id: '7', name: "O'Brien Paper" },
      categoryAccountRef: { id: '15', name: 'Office Supplies' },
      sourceAccountRef: { id: '41', name: 'Mastercard' },
      ...candidate,
    }),
    ...fields,
  });
