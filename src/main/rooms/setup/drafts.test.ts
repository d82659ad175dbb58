/*
 * Runs the life of a room setup against a test database: revisions are appended, a setup is
 * activated, readiness is worked out from the plan, and accounts and connectors are attached. The
 * fixture's addSetup hands back a reference to a first revision, and the tests spread that same
 * object into later calls. The object does not move along with the setup, so after a new revision
 * a call either passes a newer expectedRevision or is meant to be refused as stale.
 */
import { expect, it } from 'vitest';
import { getDb, programRoomSetupRevisions, programRoomSetups } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  addInstalledProgramRoomConnector,
  connectorKey,
  selectProgramRoomSetupConnection,
} from './bindings.ts';
import {
  appendProgramRoomSetupRevision,
  getActivatedProgramRoomSetup,
  getProgramRoomSetup,
  markProgramRoomSetupActivated,
  requireProgramRoomSetupActivation,
  saveRoomSetupPlan,
  updateProgramRoomSetupActivationResult,
} from './drafts.ts';
import { assertProgramRoomSetupReady, getProgramRoomSetupReadiness } from './readiness.ts';
import { addAccount, addSetup, capabilityOf, planOf, PROPOSAL, sourceOf } from './setup.fixture.ts';

useTestDatabase();

const content = {
  proposal: PROPOSAL,
  operationalPlan: planOf({ title: 'Chase invoices' }),
  capabilityNotes: {},
};

it('refuses a stale window and a broken plan, and writes nothing for them', () => {
  const at = addSetup(planOf({}));
  expect(appendProgramRoomSetupRevision({ ...at, ...content })).toMatchObject({
    currentRevision: 2,
    ...content,
  });
  // `at` still names revision 1 while the setup is at 2 by now, so both calls count as coming from
  // a stale window.
  expect(() => appendProgramRoomSetupRevision({ ...at, ...content })).toThrow('changed in another window');
  expect(() => requireProgramRoomSetupActivation(at)).toThrow('changed in another window');
  expect(() => addSetup(planOf({ accountableAgentKey: 'nobody' }))).toThrow('not in this plan');
  // One setup and its revisions 1 and 2 are left: the refused append and the refused addSetup have
  // added no row to either table.
  expect(getDb().select().from(programRoomSetups).all()).toHaveLength(1);
  expect(getDb().select().from(programRoomSetupRevisions).all()).toHaveLength(2);
  expect(getProgramRoomSetup('another', at.setupId)).toBeNull();
});

it('activates once, and from then on answers with that result', () => {
  const at = addSetup(planOf({}), 'orders');
  const other = { programId: 'other' };
  // The setup is already activated for orders, so an update that is limited to drafts matches no
  // row and the call throws.
  expect(() =>
    markProgramRoomSetupActivated({ ...at, acceptedProposal: {}, acceptedPlan: planOf({}), result: other }),
  ).toThrow('changed before activation');
  expect(() => appendProgramRoomSetupRevision({ ...at, ...content })).toThrow('no longer editable');
  // The result names a program that this setup was not activated for, so nothing is written and
  // the next read still finds orders.
  updateProgramRoomSetupActivationResult({ ...at, result: other });
  // Revision 9 does not exist, yet that goes unnoticed, because an activated setup is answered
  // before revisions are compared.
  expect(requireProgramRoomSetupActivation({ ...at, expectedRevision: 9 })).toEqual({
    kind: 'activated',
    result: { programId: 'orders' },
  });
  expect(getActivatedProgramRoomSetup('default', 'orders')?.id).toBe(at.setupId);
  expect(getActivatedProgramRoomSetup('default', 'other')).toBeNull();
});

it('joins what the jobs need, and is held up only by what is required', () => {
  const optional = { required: false };
  const at = addSetup(
    planOf(
      {
        requiredCapabilities: [
          capabilityOf('slack', optional),
          capabilityOf('fax', { kind: 'unsupported', ...optional }),
        ],
        sourceRequirements: [sourceOf('prices', { kind: 'public_web' }), sourceOf('notion', optional)],
      },
      {
        requiredCapabilities: [capabilityOf('slack', { access: 'write', label: 'Later label' })],
        sourceRequirements: [sourceOf('prices', { kind: 'room_material', ...optional })],
      },
    ),
  );
  // Slack is an optional read in one job and a required write in the other, which join into one
  // required item with both kinds of access and the first label. Prices is required because one of
  // its two mentions is. Array lengths are compared too, so a fifth item would fail.
  expect(getProgramRoomSetupReadiness(at).items).toMatchObject([
    { integrationId: 'notion', required: false, status: 'missing' },
    { label: 'slack', required: true, requiredAccess: ['read', 'write'] },
    { key: 'unsupported:fax', status: 'unsupported' },
    { key: 'source:prices', required: true, status: 'missing' },
  ]);
  // Notion and fax are unmet as well, but optional, so the message leaves them out.
  expect(() => assertProgramRoomSetupReady(at)).toThrow(
    'Finish room setup before activation: slack, prices.',
  );
  expect(() => assertProgramRoomSetupReady({ ...at, providedMaterial: true })).toThrow('activation: slack.');
  expect(
    getProgramRoomSetupReadiness(addSetup(planOf({ sourceRequirements: [sourceOf('notion', optional)] })))
      .ready,
  ).toBe(true);
});

it('keeps an account over an edit of the plan, but not ready for more than it was chosen for', () => {
  const at = addSetup(planOf({ requiredCapabilities: [capabilityOf('slack')] }));
  const connectionId = addAccount('team', 'slack');
  selectProgramRoomSetupConnection({ ...at, integrationId: 'slack', connectionId });
  const save = (expectedRevision: number, access: 'read' | 'write') => {
    const operationalPlan = planOf({ requiredCapabilities: [capabilityOf('slack', { access })] });
    const { currentRevision } = saveRoomSetupPlan({ ...at, expectedRevision, operationalPlan });
    return getProgramRoomSetupReadiness({ ...at, expectedRevision: currentRevision }).items[0];
  };
  // The saves take the setup from revision 1 to 2 and then to 3. The chosen account is copied
  // along both times, but it was chosen for reading, so asking for write access turns the item
  // back to missing.
  expect(save(1, 'read')).toMatchObject({ status: 'ready', selectedConnectionId: connectionId });
  expect(save(2, 'write')).toMatchObject({ status: 'missing', selectedConnectionId: connectionId });
});

it('adds each installed server once, as an optional read of the first working job', () => {
  const at = addSetup(planOf({ kind: 'stewardship' }, {}));
  const add = (connectionId: string, expectedRevision: number) =>
    addInstalledProgramRoomConnector({ ...at, expectedRevision, connectionId });
  add(addAccount('a', undefined, { name: 'My CRM!' }), 1);
  add(addAccount('b', undefined, { name: 'my crm' }), 2);
  // The account a is in the plan already, so adding it again appends nothing and the revision
  // stays at 3.
  const { setup, readiness } = add('a', 3);
  expect(setup.currentRevision).toBe(3);
  expect(setup.operationalPlan.responsibilities[1]?.requiredCapabilities).toMatchObject([
    { key: 'connector-my-crm', required: false, access: 'read' },
    { key: 'connector-my-crm-2' },
  ]);
  expect(readiness.items.map(({ status }) => status)).toEqual(['ready', 'ready']);
  expect(() => add(addAccount('c', undefined, { revoked: 1 }), 3)).toThrow('Choose an installed, connected');
  // A name without a usable character falls back to connector-source, and with that and the -2
  // form taken, the next free number is 3.
  expect(connectorKey('?!', ['connector-source', 'connector-source-2'])).toBe('connector-source-3');
});
