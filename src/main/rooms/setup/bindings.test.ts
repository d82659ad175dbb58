import { eq } from 'drizzle-orm';
import { afterEach, expect, it, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb, programRoomSetupBindings } from '#main/db/index.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { SETUP_PROBES } from './accounts.ts';
import {
  bindOnlyAccounts,
  invalidateProgramRoomSetupBindingsForConnection,
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from './bindings.ts';
import { getProgramRoomSetupReadiness } from './readiness.ts';
import { addAccount, addSetup, capabilityOf, planOf } from './setup.fixture.ts';

useTestDatabase();
useGmail();
// The spies sit on the shared mcpBridge object, so one left in place would answer calls in later
// tests.
afterEach(() => void vi.restoreAllMocks());

/**
 * A selection that is refused throws straight out of choose, which the slack test relies on for
 * its mismatched account.
 */
function choose(integrationId: string, connectionId: string, access: 'read' | 'write' = 'read') {
  const at = {
    ...addSetup(planOf({ requiredCapabilities: [capabilityOf(integrationId, { access })] })),
    integrationId,
  };
  selectProgramRoomSetupConnection({ ...at, connectionId });
  const item = () => getProgramRoomSetupReadiness(at).items[0];
  return { at, item, check: async () => (await verifyProgramRoomSetupConnection(at)).items[0] };
}

/**
 * Writes to the connection row directly and leaves the bindings alone, so a test sees what the
 * readiness or a check makes of that row by itself.
 */
const changeGmail = (change: Partial<typeof connections.$inferInsert>) =>
  getDb().update(connections).set(change).where(eq(connections.id, GMAIL_CONNECTION)).run();

it.each([
  ['read', [], 'ready', expect.any(String)],
  ['read', ['gmail_reply_checked'], 'ready', expect.any(String)],
  ['write', [], 'ready', expect.any(String)],
  ['read', ['gmail_read_thread'], 'missing', 'Enable gmail_read_thread for this connection first.'],
  ['write', ['gmail_reply_checked'], 'missing', 'Enable gmail_reply_checked before this room uses it.'],
] as const)('checks Gmail for %s access without %j: %s', async (access, disabled, status, detail) => {
  const { item, check } = choose('google-workspace', GMAIL_CONNECTION, access);
  expect(item()).toMatchObject({ status: 'missing', checkedAt: null });
  // The tools are switched off after the selection, so it is the check that has to notice them.
  changeGmail({ disabledTools: [...disabled] });
  expect(await check()).toMatchObject({ status, detail });
});

it('asks for no account where only one can be meant', async () => {
  const plan = planOf({ requiredCapabilities: [capabilityOf('google-workspace'), capabilityOf('notion')] });
  // Two candidates make the notion choice ambiguous, so it stays null, while Gmail is the sole
  // match for its integration and gets bound and checked.
  for (const id of ['one', 'another']) addAccount(id, 'notion');
  const at = addSetup(plan);
  await bindOnlyAccounts(at);
  const { items } = getProgramRoomSetupReadiness(at);
  expect(items.map(({ status, selectedConnectionId }) => [status, selectedConnectionId])).toEqual([
    ['ready', GMAIL_CONNECTION],
    ['missing', null],
  ]);
});

it('lets nothing that a check found overrule what happened while it ran', async () => {
  const { at, item, check } = choose('google-workspace', GMAIL_CONNECTION);
  // The check runs synchronously up to its first await, so the row already says checking on the
  // next line.
  const revoked = check();
  expect(item()?.status).toBe('checking');
  invalidateProgramRoomSetupBindingsForConnection(GMAIL_CONNECTION, 'It changed.');
  expect(await revoked).toMatchObject({ status: 'revoked', detail: 'It changed.', checkedAt: null });

  const replaced = check();
  // The selection reuses the same row with another connectionId, so the outcome for Gmail no
  // longer matches it and is dropped.
  selectProgramRoomSetupConnection({ ...at, connectionId: addAccount('second', 'google-workspace') });
  expect(await replaced).toMatchObject({ status: 'missing', selectedConnectionId: 'second' });

  selectProgramRoomSetupConnection({ ...at, connectionId: GMAIL_CONNECTION });
  const older = check();
  // Holds the newer check open while the older one ends. Account and status are the same for both,
  // so only the entry in runningChecks tells them apart.
  const answer = Promise.withResolvers<{ content: []; isError: boolean }>();
  vi.spyOn(mcpBridge, 'callToolDetailed').mockReturnValueOnce(answer.promise);
  const newer = check();
  expect((await older)?.status).toBe('checking');
  answer.resolve({ content: [], isError: true });
  expect(await newer).toMatchObject({
    status: 'missing',
    detail: expect.stringContaining('could not be verified'),
  });
});

it('shows a lost sign-in and a check that was cut off, but waits out a server that is starting', async () => {
  const { item, check } = choose('google-workspace', GMAIL_CONNECTION);
  await check();
  changeGmail({ status: 'connecting' });
  expect(item()?.status).toBe('ready');
  changeGmail({ status: 'needs_reauth' });
  expect(item()?.status).toBe('revoked');
  changeGmail({ status: 'connected' });
  // The finished check has removed its entry from runningChecks, so this row claims a check that
  // nobody is running, and must read as missing.
  getDb().update(programRoomSetupBindings).set({ status: 'checking' }).run();
  expect(item()?.status).toBe('missing');
});

it('trusts an account that it cannot check for reading only', async () => {
  expect(choose('slack', addAccount('team', 'slack')).item()?.status).toBe('ready');
  expect(choose('slack', addAccount('gone', 'slack', { status: 'needs_reauth' })).item()?.status).toBe(
    'revoked',
  );
  const writing = choose('slack', 'team', 'write');
  expect(writing.item()?.status).toBe('missing');
  await expect(writing.check()).rejects.toThrow('Tavrin cannot verify slack during room setup yet.');
  expect(() => choose('slack', GMAIL_CONNECTION)).toThrow('does not match this requirement');
});

// A blank CompanyName is passed over and " Rye Ltd " is trimmed; with no name at all the label is
// 'books'. Text that is not JSON counts as a failed check even though isError is false.
it.each([
  [
    '{"CompanyInfo":{"CompanyName":" ","LegalName":" Rye Ltd "}}',
    { status: 'ready', identityLabel: 'Rye Ltd' },
  ],
  ['{"CompanyInfo":{}}', { status: 'ready', identityLabel: 'books' }],
  ['Error reading the company: signed out', { status: 'missing' }],
])('reads the QuickBooks company from %s', async (text, expected) => {
  // Offers exactly the tools that the probe reads with, so that the outcome hangs on the company
  // text alone.
  const tools = SETUP_PROBES.get('quickbooks')!.readTools.map((name) => ({ name }));
  vi.spyOn(mcpBridge, 'getToolsForConnection').mockReturnValue(tools as never);
  vi.spyOn(mcpBridge, 'callToolDetailed').mockResolvedValue({
    content: [{ type: 'text', text }],
    isError: false,
  });
  expect(await choose('quickbooks', addAccount('books', 'quickbooks')).check()).toMatchObject(expected);
});
