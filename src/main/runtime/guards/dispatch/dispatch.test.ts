/*
 * Exercises the checks that stand between a tool call and the outside world, against a test
 * database. Messages are judged by whom they reach and whether anybody watches, calls of
 * connections by the receipt of their run, and rehearsals by the effect of the tool. The helpers
 * `check`, `gets` and `receive` fill in a plain case, so a test shows just what differs. Recorded
 * events are compared as well, since a call that goes ahead may still have to leave a trace.
 */
import { describe, expect, test } from 'vitest';
import {
  dependencyReceipts,
  getDb,
  inboxMailboxes,
  inboxMessages,
  seenItems,
  upsertSetting,
} from '#main/db/index.ts';
import { recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { REHEARSES_ITSELF } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { checkSendApproval, type SendCheck } from './checkSendApproval.ts';
import { recheckDispatchReadiness, type DispatchCheck } from './recheckDispatchReadiness.ts';
import { resolveRehearsalMock } from './resolveRehearsalMock.ts';
import { whoGets } from './whoGets.ts';

useTestDatabase();

describe('a message', () => {
  // By default an unattended run sends a mail. No row is inserted for run 'r', so no permission of
  // the owner applies and the verdict rests on the recipients.
  const check = (args: Record<string, unknown>, fields: Partial<SendCheck> = {}) =>
    checkSendApproval({
      toolName: 'send_mail',
      workspaceId: 'w',
      runId: 'r',
      sideEffects: 'external_send',
      args,
      unattended: true,
      selfAddresses: ['ada@example.org'],
      ...fields,
    });

  // The last column is the kind of the single event, undefined for none. The row that speaks of
  // somebody else passes because an address in a body is only read, and a lone @ in a subject
  // names nobody.
  test.each<[string, Record<string, unknown>, Partial<SendCheck>, string, string, string | undefined]>([
    ['to the owner', { to: 'ada@example.org' }, {}, 'proceed', 'recipient_is_self', 'policy_allowed'],
    ['to a customer', { to: ['bob@b.org'] }, {}, 'refuse', 'external_send_unattended', 'policy_blocked'],
    [
      'to both',
      { to: '"Byron, Ada" <ada@example.org>; bob@b.org' },
      {},
      'refuse',
      'external_send_unattended',
      'policy_blocked',
    ],
    [
      'with a hidden copy',
      { to: 'ada@example.org', bcc: 'bob@b.org' },
      {},
      'refuse',
      'external_send_unattended',
      'policy_blocked',
    ],
    [
      'to a record',
      { toRecipients: [{ emailAddress: { name: 'Bob', address: 'bob@b.org' } }] },
      {},
      'refuse',
      'external_send_unattended',
      'policy_blocked',
    ],
    [
      'with a field of the service’s own',
      { to: 'ada@example.org', message: { copy_to: ['Bob <bob@b.org>'] } },
      {},
      'refuse',
      'external_send_unattended',
      'policy_blocked',
    ],
    [
      'that speaks of somebody else',
      { to: 'ada@example.org', from: 'ada@example.org', subject: 'Lunch @ 1', body: 'Write to bob@b.org' },
      {},
      'proceed',
      'recipient_is_self',
      'policy_allowed',
    ],
    [
      'planned for the owner',
      { to: 'bob@b.org' },
      { declaredApprovalRequired: false },
      'refuse',
      'recipient_diverged_from_plan',
      'policy_blocked',
    ],
    ['from a template', { to: '{{to}}' }, {}, 'refuse', 'external_send_unattended', 'policy_blocked'],
    ['without recipients', { text: 'Hi' }, {}, 'proceed', 'recipient_unreadable', 'policy_would_block'],
    [
      'of an unknown owner',
      { to: 'bob@b.org' },
      { selfAddresses: [] },
      'refuse',
      'external_send_unattended',
      'policy_blocked',
    ],
    [
      'that is watched',
      { to: 'bob@b.org' },
      { unattended: false },
      'proceed',
      'attended_run',
      'policy_would_block',
    ],
    [
      'outside a run',
      { to: 'bob@b.org' },
      { runId: undefined, unattended: false },
      'proceed',
      'no_run',
      undefined,
    ],
    [
      'that stays here',
      { to: 'x' },
      { sideEffects: 'internal_write' },
      'proceed',
      'not_external_send',
      undefined,
    ],
  ])('%s', (_, args, fields, action, reasonCode, kind) => {
    const verdict = check(args, fields);
    expect(verdict).toMatchObject({ action, reasonCode });
    expect(recordedEvents().map((event) => event.kind)).toEqual(kind ? [kind] : []);
    // Whom a message names must not get into the events, which carry classes, reason codes and
    // field names instead.
    expect(JSON.stringify(recordedEvents())).not.toContain('@');
    expect(verdict.message?.includes('a departure from the approved plan') ?? false).toBe(
      reasonCode === 'recipient_diverged_from_plan',
    );
  });

  // Each row is laid over a message to the owner, so it replaces `to` or adds a field. Even his
  // own address is refused beside a display name, since `mayBeNamed` is off here. A key is read as
  // text like a value, and a full-width @ is normalised to a plain one before the search.
  test.each<Record<string, unknown>>([
    { to: 'Ada <ada@example.org>' },
    { to: 'ada@example.org\nCc: bob@b.org' },
    { to: ['ada@example.org', ['bob@b.org']] },
    { to: 'ada+=?utf-8?q?bob=40b.org=2c?=@gmail.com' },
    { to: 'ada+{{x}}@gmail.com' },
    { CC: 'sales' },
    { cc: [7] },
    { cc: [{ name: 'bob@b.org', address: 'ada@example.org' }] },
    { copies: 'ada@example.org, bob@b.org' },
    { copies: '{{credential:SHOP.username}}' },
    { copies: { 'bob@b.org': true } },
    { headers: 'Bcc: bob＠b.org' },
    { reply_to: 'bob@b.org' },
    { userCopies: ['bob@b.org'] },
    { subject: 'Hi\u2028Bcc: sales' },
    { body: { personalizations: [{ to: [{ email: 'bob@b.org' }] }] } },
    { raw: btoa('To: bob@b.org') },
  ])('with %j is not one to the owner', (fields) => {
    // With the Gmail address among the owner's, the two rows with a plus sign fail on the
    // characters after it and not on a foreign mailbox.
    const selfAddresses = ['ada@example.org', 'ada@gmail.com'];
    expect(check({ to: 'ada@example.org', ...fields }, { selfAddresses }).action).toBe('refuse');
  });

  // The effect that a tool is filed under doesn't settle it: a write whose `to` holds an address
  // counts as a message. For a draft only guests count, so `create_draft` leaves at the first
  // gate, as does a read.
  test.each([
    ['send_mail', 'destructive', 'refuse'],
    ['sendmail', 'external_write', 'refuse'],
    ['create_draft', 'external_write', 'proceed'],
    ['search_mail', 'external_read', 'proceed'],
  ] as const)('through %s, known as %s: %s', (toolName, sideEffects, action) => {
    expect(check({ to: 'bob@b.org' }, { toolName, sideEffects }).action).toBe(action);
  });
});

describe('who gets a message', () => {
  // `required` names the one field that the tool's schema demands. A tool that demands a message
  // id or a channel may reach people whom the arguments don't name.
  const gets = (args: Record<string, unknown>, required: string) =>
    whoGets({
      workspaceId: 'w',
      toolName: 'send',
      sideEffects: 'external_send',
      args,
      schema: { required: [required] },
    });

  // Here an address beside a display name does count, unlike in the check of unattended runs, but
  // not when the name hides an encoded address. One stranger among the recipients decides.
  test.each<[string, string, Record<string, unknown>, string]>([
    ['a message to himself', 'to', { to: 'ada@example.org' }, 'only_the_owner'],
    ['an answer that he gets a copy of', 'messageId', { messageId: '7', cc: 'ada@example.org' }, 'unnamed'],
    ['a post that names him', 'channel', { channel: '#all', email: 'ada@example.org' }, 'unnamed'],
    ['a message to a customer', 'to', { to: 'Bob Roe <Bob@b.org>; ada@example.org' }, 'people_he_knows'],
    ['one to a number that he has approved', 'to', { to: '+1 555 0100' }, 'people_he_knows'],
    ['one to whom he has answered', 'to', { to: ['eve@mill.example'] }, 'people_he_knows'],
    ['one to somebody new', 'to', { to: 'x@stranger.example' }, 'strangers'],
    ['one with a hidden copy', 'to', { to: 'bob@b.org', bcc: 'x@stranger.example' }, 'strangers'],
    [
      'one with a name that hides another',
      'to',
      { to: '=?utf-8?q?x=40stranger=2Eexample=2C?= <bob@b.org>' },
      'strangers',
    ],
  ])('%s', (_, required, args, expected) => {
    // `gets` passes no addresses of the owner, so they have to come from the settings of the
    // workspace.
    upsertSetting('w', 'self_addresses', '["ada@example.org"]');
    const sends = { workspaceId: 'w', firstSeenAt: '', lastSeenAt: '' };
    // The first two rows make the customer and the phone number known. The third lies in a stream
    // that isn't about sends, so the stranger it names must stay one.
    getDb()
      .insert(seenItems)
      .values([
        { ...sends, id: '1', stream: 'tavrin-sends:r', keyHash: '1', payload: { people: ['bob@b.org'] } },
        {
          ...sends,
          id: '2',
          stream: 'tavrin-chat-sends:c',
          keyHash: '2',
          payload: { people: ['+1 555 0100'] },
        },
        { ...sends, id: '3', stream: 'news', keyHash: '3', payload: { people: ['x@stranger.example'] } },
      ])
      .run();
    const mail = { id: 'm', workspaceId: 'w', programId: 'p', createdAt: '', updatedAt: '' };
    getDb()
      .insert(inboxMailboxes)
      .values({ ...mail, connectionId: 'c', account: 'ada@example.org' })
      .run();
    const answered = {
      messageId: '1',
      threadId: '1',
      receivedAt: '',
      gmailUnread: false,
      gmailInInbox: true,
    };
    // This row alone makes the sender somebody whom he has answered: no seen item names that
    // address.
    getDb()
      .insert(inboxMessages)
      .values({
        ...mail,
        ...answered,
        mailboxId: 'm',
        senderAddress: 'eve@mill.example',
        state: 'done',
        stateReason: 'replied_in_gmail',
        stateChangedAt: '',
      })
      .run();
    expect(gets(args, required)).toBe(expected);
  });
});

describe('a call of a connection', () => {
  // Fixed, so that a receipt is fresh or expired by its own dates and not by the clock.
  const now = new Date('2030-01-02T00:00:00.000Z');
  const check = (toolName: string, fields: Partial<DispatchCheck> = {}) =>
    recheckDispatchReadiness({ toolName, workspaceId: 'w', runId: 'r', consequential: true, now, ...fields });

  // `checkedAt` becomes the id as well, so two receipts of one test take different times. Each
  // also holds a tool and a blocked connection, neither of which counts as cleared.
  const receive = (checkedAt: string, expiresAt: string, ...connectionIds: string[]) =>
    getDb()
      .insert(dependencyReceipts)
      .values({
        receiptId: checkedAt,
        workspaceId: 'w',
        runId: 'r',
        manifestHash: '',
        mode: 'interactive',
        status: 'ready',
        checkedAt,
        expiresAt,
        resolutionsJson: [
          { kind: 'tool', subject: 'search', status: 'ready', severity: 'info' },
          { kind: 'connection', subject: 'lost', status: 'needs_reauth', severity: 'blocking' },
          ...connectionIds.map((subject) => ({
            kind: 'connection',
            subject,
            status: 'ready',
            severity: 'info',
          })),
        ],
      })
      .run();

  test('runs on the account that its run was checked against', () => {
    expect(check('mcp_b_send').reasonCode).toBe('no_receipt');
    // The older receipt clears 'b' and the newer one 'a'. Only the newest is read, so from here on
    // 'b' is a connection that the run wasn't checked against.
    receive('2030-01-01', '2030-01-03', 'b');
    receive('2030-01-02', '2030-01-03', 'a');
    expect(check('mcp_a_send').reasonCode).toBe('evidence_fresh');
    expect(check('mcp_b_search', { consequential: false })).toMatchObject({
      action: 'proceed',
      reasonCode: 'connection_substituted_read',
    });
    expect(check('mcp_b_send')).toMatchObject({
      action: 'refuse',
      message: expect.stringContaining(
        '"mcp_b_send" is about to run on a connection this run was not checked',
      ),
    });
    // The calls without a receipt and with a fresh one leave no event. The read through 'b' is
    // merely logged, while the send is blocked.
    expect(recordedEvents().map(({ kind, mode }) => [kind, mode])).toEqual([
      ['dependency_would_block', 'log_only'],
      ['dependency_blocked', 'enforced'],
    ]);
  });

  test.each([
    ['healthy', 'evidence_refreshed', []],
    ['needs_reauth', 'stale_evidence_unhealthy', ['connection_needs_reauth']],
    [undefined, 'stale_evidence_unhealthy', ['connection_health_unknown']],
  ])('on old evidence and %s health: %s', (health, reasonCode, reasons) => {
    // This receipt expired a day before `now` and clears no connection, yet the call isn't refused
    // for that: on old evidence the health only changes the reason code and what is recorded.
    receive('2030-01-01', '2030-01-01');
    expect(check('mcp_a_send', { connectionHealth: () => health })).toEqual({
      action: 'proceed',
      reasonCode,
    });
    expect(recordedEvents().map((event) => event.reasonCode)).toEqual(reasons);
  });

  test.each<[string, Partial<DispatchCheck>, string]>([
    ['send_mail', {}, 'not_mcp'],
    ['mcp_a_send', { runId: undefined }, 'no_run'],
    [
      'mcp_a_send',
      {
        // Stands for a database that can't be read. Unlike a failed check of an unattended
        // message, this failure lets the call proceed.
        loadReceipt: () => {
          throw new Error('locked');
        },
      },
      'recheck_failed',
    ],
  ])('%s with %o proceeds: %s', (toolName, fields, reasonCode) =>
    expect(check(toolName, fields)).toEqual({ action: 'proceed', reasonCode }),
  );
});

// The last column is the mock expected back, undefined for none. Even a rehearsal gives none for
// reads, unknown effects and tools that rehearse themselves. A writing tool without a response of
// its own gets a general one that names its effect.
test.each([
  [
    'rehearsal',
    'internal_write',
    undefined,
    { status: 'rehearsal', message: expect.stringContaining('(internal_write)') },
  ],
  ['rehearsal', 'financial', { id: 'mock-1' }, { id: 'mock-1' }],
  ['rehearsal', 'internal_write', REHEARSES_ITSELF, undefined],
  ['rehearsal', 'external_read', undefined, undefined],
  ['rehearsal', undefined, undefined, undefined],
  ['normal', 'financial', undefined, undefined],
] as const)(
  'in a %s run a tool with %s effects (mock: %o) answers %o',
  (runMode, sideEffects, mockResponse, mock) => {
    // `never` is assignable to any type, so two fields can pass for a whole definition.
    const def = { sideEffects, mockResponse } as never;
    const given = resolveRehearsalMock({ runMode, def, toolName: 'pay' });
    if (mock) expect(given).toMatchObject({ mock, reason: `rehearsal_${sideEffects}` });
    else expect(given).toBeNull();
  },
);
