/*
 * Checks who owns a Gmail message when rooms and Tavrin claim it, when a claim blocks another
 * room, and what remains after a failed store or a removed room. The cases write claims to the
 * test database, mostly through `claim`, and read them back with `findClaim` or `blockingClaim`.
 * Rooms come from a stubbed directory in which every id exists except `gone`, and only `expenses`
 * has a name.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  blockingClaim,
  claimRefusal,
  claimSourceItem,
  findClaim,
  releaseProgramClaims,
  takeForRoom,
} from './sourceClaims.ts';

useTestDatabase();
// What `provide` returns is run when the test finishes, so the stub is registered anew for each
// test.
beforeEach(() => {
  const roomName = (_: string, id: string) => (id === 'expenses' ? 'Expenses' : undefined);
  onTestFinished(provide(programDirectory, { hasProgram: (_, id) => id !== 'gone', roomName }));
});

const mailbox = { workspaceId: 'w', account: 'owner@example.com', origin: 'email_channel' } as const;
/**
 * A null program makes it Tavrin's own mail. `more` is spread last, so it can replace the account
 * or the workspace.
 */
const claim = (programId: string | null, messageId: string, threadId?: string, more = {}) =>
  claimSourceItem({
    ...mailbox,
    messageId,
    threadId,
    owner: programId === null ? { kind: 'tavrin_outbound' } : { kind: 'program', programId },
    ...more,
  });

// The first claim has no thread, the second adds `t` without changing the owner, and the third
// changes nothing. The differently written accounts match because they are trimmed and lowercased
// on both paths.
test('the first claim wins, and a later one only brings the thread', () => {
  const first = claim('expenses', 'm', undefined, { account: ' Owner@Example.com' });
  expect(claim(null, 'm', 't')).toEqual({ ...first, threadId: 't' });
  claim('inbox', 'm');
  expect(findClaim('w', { messageId: 'm', account: 'OWNER@example.com' })).toEqual({
    ...first,
    threadId: 't',
  });
  expect(findClaim('w', { messageId: 'm' })?.id).toBe(first.id);
  expect(findClaim('w', { messageId: 'm', account: 'other@example.com' })).toBeUndefined();
  expect(findClaim('other', { messageId: 'm' })).toBeUndefined();
  expect(() => claim(null, '')).toThrow('A claim needs a workspace, a mailbox and a message id');
  // An empty string is not null, so this asks for a room claim without a room.
  expect(() => claim('', 'n')).toThrow('A room claim needs a program id');
});

// The columns are the asking room, the message, its thread and the message whose claim blocks.
// `question` shares a thread with `receipt` but is blocked by its own claim, as Tavrin's mail is
// checked first. An empty thread id is dropped before the lookup.
test.each([
  ['its own message', 'expenses', 'receipt', 'receipts', undefined],
  ["another room's message", 'inbox', 'receipt', '', 'receipt'],
  ["a new message in another room's thread", 'inbox', 'new', 'receipts', 'receipt'],
  ["Tavrin's own mail in another room's thread", 'inbox', 'question', 'receipts', 'question'],
  ["an answer to Tavrin's own mail", 'inbox', 'new', 'digests', undefined],
  ['a message of a room that is gone', 'inbox', 'old', 'olds', undefined],
])('a room asks for %s', (_, programId, messageId, threadId, blocker) => {
  claim('expenses', 'receipt', 'receipts');
  claim(null, 'question', 'receipts');
  claim(null, 'digest', 'digests');
  claim('gone', 'old', 'olds');
  const query = { programId, messageIds: [messageId], threadIds: [threadId] };
  expect(blockingClaim('w', query)?.messageId).toBe(blocker);
  expect(blockingClaim('w', { ...query, account: 'other@example.com' })).toBeUndefined();
});

test('a room takes a message and stores it together, or does neither', () => {
  const message = { ...mailbox, programId: 'expenses', messageId: 'm', threadId: 't' };
  const store = vi.fn(() => 'row');
  // The first store fails after the claim was written, so the missing claim below shows that the
  // transaction rolled it back.
  store.mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  expect(() => takeForRoom(message, store)).toThrow('disk is full');
  expect(findClaim('w', message)).toBeUndefined();
  expect(takeForRoom(message, store)).toEqual({ stored: 'row' });

  // A new message in the same thread `t` is blocked by the claim on `m`, and its store must not
  // run. Handing it over skips that check, and `n` goes to `bids` because it has no earlier claim
  // of its own.
  const next = { ...message, programId: 'bids', messageId: 'n' };
  expect(takeForRoom(next, () => expect.unreachable())).toMatchObject({
    blockedBy: { programId: 'expenses' },
  });
  expect(takeForRoom({ ...next, isHandedOver: true }, store)).toEqual({ stored: 'row' });
  expect(findClaim('w', next)?.programId).toBe('bids');
});

test('an agent is told whose message it is', () => {
  expect(claimRefusal('w', claim('expenses', 'a'))).toMatch(/^This message belongs to the Expenses room;/);
  // Without a name the program id stands in. An empty name would give the text meant for Tavrin's
  // own mail.
  expect(claimRefusal('w', claim('nameless', 'b'))).toMatch(/^This message belongs to/);
  expect(claimRefusal('w', claim(null, 'c'))).toMatch(/^Tavrin sent this message itself/);
});

test('a room that goes releases its own claims and no others', () => {
  const made = [claim('expenses', 'a'), claim('bids', 'b'), claim(null, 'c')];
  // The same program id in another workspace, which must survive. Only the first claim goes.
  made.push(claim('expenses', 'd', 't', { workspaceId: 'other' }));
  releaseProgramClaims('w', 'expenses');
  expect(made.filter((one) => findClaim(one.workspaceId, one))).toEqual(made.slice(1));
});
