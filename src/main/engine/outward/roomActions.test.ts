import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { type RoomScope } from '#main/contracts/agents.ts';
import { getDb, programRoomActionDecisions, programRoomActionGrants } from '#main/db/index.ts';
import { roomAuthority } from '#main/rooms/directory/index.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  consumeProgramRoomOneTimeApproval,
  evaluateProgramRoomActionAuthority,
  programRoomPayloadRevision,
  recordProgramRoomActionDecision,
  type RoomAction,
} from './roomActions.ts';
import { listProgramRoomActionGrants, revokeProgramRoomActionGrant } from './roomGrants.ts';

useTestDatabase();

let origin: string | null;

beforeEach(() => {
  origin = null;
  onTestFinished(
    standIn(roomAuthority, {
      // Gives back the room and request of the scope with a fixed requester, and throws for the id
      // 'forged', as for a scope that no request stands behind.
      validateProgramRoomExecutionScope(_workspaceId, carried) {
        const { roomId, requestId = '' } = carried as RoomScope;
        if (requestId === 'forged')
          throw new Error('Room execution scope is not backed by a durable request');
        return { roomId, requestId, requester: { kind: 'local_user', accountId: 'ada' } };
      },
      hasRoom: (workspaceId, roomId) => workspaceId === 'w' && roomId === 'room',
      cardActionOrigin: () => origin,
    }),
  );
});

const scope = { roomId: 'room', programId: 'p', requestId: 'request' };
const action = (
  sideEffect: SideEffectType = 'external_send',
  payload: unknown = { to: 'Ada' },
): RoomAction => ({
  toolName: 'mcp_c_send',
  connectionId: 'c',
  sideEffect,
  payload,
});
const request = (of: RoomAction = action(), forceConfirm = false) => ({
  workspaceId: 'w',
  scope,
  action: of,
  forceConfirm,
});
/**
 * Recorded without `consume`, so a one-time approval stays unspent until a test consumes it.
 */
const approve = (of: RoomAction, mode: 'one_time' | 'standing') =>
  recordProgramRoomActionDecision({ ...request(of), decision: 'approved', mode });
/**
 * The three values are: may it be done now, on what basis, and may the owner allow it for good.
 */
const verdict = (of?: RoomAction, forceConfirm?: boolean) => {
  const { allowed, basis, standingAllowed } = evaluateProgramRoomActionAuthority(request(of, forceConfirm));
  return [allowed, basis, standingAllowed];
};

// The first two kinds pass without any approval. A plain external write has to be asked about but
// may be allowed for good; a forced, financial or destructive action may not.
test.each<[SideEffectType, boolean, unknown[]]>([
  ['external_read', false, [true, 'non_mutating', false]],
  ['internal_write', false, [true, 'internal_write', false]],
  ['external_write', false, [false, 'approval_required', true]],
  ['external_send', true, [false, 'forced_confirmation', false]],
  ['financial', false, [false, 'forced_confirmation', false]],
  ['destructive', false, [false, 'forced_confirmation', false]],
])('%s (asks every time: %s) without any decision', (sideEffect, forceConfirm, expected) => {
  expect(verdict(action(sideEffect), forceConfirm)).toEqual(expected);
});

test('an approval counts once, for exactly what was approved', () => {
  // The undefined `memo` drops out of the canonical JSON, so this payment has the same revision as
  // one without that key.
  const payment = action('financial', { amount: 40, to: 'Ada', memo: undefined });
  const { decisionId } = approve(payment, 'one_time');
  // One changed amount, 41 for 40, gives another revision, and the approval is not found.
  expect(verdict(action('financial', { amount: 41, to: 'Ada' }))).toEqual([
    false,
    'forced_confirmation',
    false,
  ]);
  // The keys stand in another order here, yet the approval is found, because they are sorted
  // before hashing.
  const same = request(action('financial', { to: 'Ada', amount: 40 }));
  expect(evaluateProgramRoomActionAuthority(same)).toMatchObject({
    allowed: true,
    oneTimeDecisionId: decisionId,
  });
  const changed = request(action('financial', { to: 'Ada', amount: 41 }));
  const consume = (of: typeof same) => consumeProgramRoomOneTimeApproval({ ...of, decisionId });
  // The changed payment comes first to show that a failed attempt spends nothing. The right one
  // then succeeds once, and its repetition finds the approval consumed.
  expect([consume(changed), consume(same), consume(same)]).toEqual([false, true, false]);
  expect(verdict(payment)).toEqual([false, 'forced_confirmation', false]);
});

test('an approval for immediate use is spent at once', () => {
  // `consume` stores the approval as already used, so the same action has to be asked about again
  // right after.
  recordProgramRoomActionDecision({ ...request(), decision: 'approved', mode: 'one_time', consume: true });
  expect(verdict()).toEqual([false, 'approval_required', true]);
});

test('a standing grant covers every payload until it is revoked, and comes back as the same one', () => {
  approve(action(), 'standing');
  // The grant was given for a message to Ada and holds for Grace too, since grants are matched
  // without the payload.
  expect(verdict(action('external_send', { to: 'Grace' }))).toEqual([true, 'standing_grant', true]);
  // A forced confirmation outranks the grant, and the grant does not reach another side effect of
  // the same tool either.
  expect(verdict(action('external_send'), true)).toEqual([false, 'forced_confirmation', false]);
  expect(verdict(action('external_write'))).toEqual([false, 'approval_required', true]);
  // For a request from a generated card the grant is not even looked up, and no new one may be
  // offered.
  origin = 'generator';
  expect(verdict()).toEqual([false, 'approval_required', false]);
  origin = null;

  const [grant] = listProgramRoomActionGrants('w', 'room');
  const revoke = () => revokeProgramRoomActionGrant('w', 'room', grant!.id);
  // The second attempt finds no active row and so reports false.
  expect([revoke(), revoke()]).toEqual([true, false]);
  expect(verdict()).toEqual([false, 'approval_required', true]);
  approve(action(), 'standing');
  // The new approval meets the revoked row's unique key and revives that row: its id stays and
  // `revokedAt` is cleared.
  expect(listProgramRoomActionGrants('w', 'room')).toMatchObject([{ id: grant!.id, revokedAt: null }]);
  expect(() => listProgramRoomActionGrants('other', 'room')).toThrow('Room not found in this workspace');
});

test('what may not stand is refused, and a rejection never allows anything', () => {
  expect(() => approve(action('financial'), 'standing')).toThrow(
    'Standing room approval is not allowed for financial actions',
  );
  // A rejection is stored as `one_time` even when `standing` was asked for, and writes no grant.
  // The refused approval above threw before anything was inserted, so this is the only row.
  recordProgramRoomActionDecision({ ...request(), decision: 'rejected', mode: 'standing' });
  expect(getDb().select().from(programRoomActionDecisions).all()).toMatchObject([
    { decision: 'rejected', approvalMode: 'one_time', decidedByAccountId: 'ada' },
  ]);
  expect(getDb().select().from(programRoomActionGrants).all()).toEqual([]);
  expect(() =>
    evaluateProgramRoomActionAuthority({ ...request(), scope: { ...scope, requestId: 'forged' } }),
  ).toThrow('not backed');
});

test('the revision of a payload is the one that stored approvals hold', () => {
  // The hash is fixed on purpose: if the canonical form changed, approvals already stored would no
  // longer match their actions. It pins sorted keys and an undefined array item written as null.
  expect(programRoomPayloadRevision(action('external_send', { b: [1, undefined], a: 'x' }))).toBe(
    // printf '%s' '{"connectionId":"c","payload":{"a":"x","b":[1,null]},"sideEffect":"external_send","toolName":"mcp_c_send"}' | sha256sum
    '92ddd19eeb9f07b5a467e48ac91a798d8ab3306ebeb05611d796c9d2c1343ce3',
  );
  // A payload of null and a payload left out are different actions.
  expect(programRoomPayloadRevision(action('external_send', null))).not.toBe(
    programRoomPayloadRevision({ toolName: 'mcp_c_send', connectionId: 'c', sideEffect: 'external_send' }),
  );
});
