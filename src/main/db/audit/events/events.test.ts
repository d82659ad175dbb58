/*
 * Exercises who is named as the actor of an event, what a failed write does to the surrounding
 * transaction, and what a snapshot keeps. The profile reader is state shared by the whole actor
 * module, so cases that replace it put the empty one back when they finish.
 */
import { expect, it, onTestFinished } from 'vitest';
import { getSqlite } from '../../connection/current.ts';
import { useAuditLog } from '../auditLog.fixture.ts';
import {
  agentActor,
  invalidateActorCache,
  resolveActor,
  setUserProfileReader,
  signedInUserEmail,
} from './actor.ts';
import { auditTrail } from './auditTrail.ts';
import { snapshot } from './snapshot.ts';

useAuditLog();

const event = { action: 'run.start', outcome: 'success' } as const;
/**
 * Sorted by `seq` across workspaces, so the first events of two workspaces tie; the case below
 * gives both the same actor.
 */
const actors = () =>
  getSqlite()
    .prepare(
      'SELECT actor_type, actor_id, actor_display, on_behalf_of_id FROM audit.audit_events ORDER BY seq',
    )
    .raw()
    .all();

it('names who acted: the device, from its first event on, then the account that signed in', () => {
  let profile: string | null = null;
  setUserProfileReader(() => profile);
  onTestFinished(() => setUserProfileReader(() => null));

  auditTrail.auditStrict('a', event);
  auditTrail.auditLenient('b', event);
  // Asked for after both events, so a match shows that the id made for the first one was stored
  // and used again.
  const device = resolveActor().actorId;
  // The reader looks at this variable on every call, so assigning it is what signs the account in.
  profile = JSON.stringify({ id: 'u1', email: 'owner@example.com' });
  invalidateActorCache();
  auditTrail.auditLenient('a', event);
  // The agent brings both type and id, so it is kept as the actor, and 'u1' moves to
  // `on_behalf_of_id`.
  auditTrail.auditLenient('a', { ...event, ...agentActor('g1', 'Clerk', resolveActor()) });

  expect(device).toMatch(/^device:[0-9a-f-]{36}$/);
  expect(actors()).toEqual([
    ['system', device, 'This device', null],
    ['system', device, 'This device', null],
    ['user', 'u1', 'owner@example.com', null],
    ['agent', 'g1', 'Clerk', 'u1'],
  ]);
});

it('does not keep the id of a device whose first event was rolled back', () => {
  // The device's id is inserted in the same transaction as the event and disappears with it. Had
  // it been remembered in memory, the second event would name an id that is stored nowhere.
  const begin = getSqlite().transaction(() => {
    auditTrail.auditStrict('a', event);
    throw new Error('changed my mind');
  });
  expect(begin).toThrow('changed my mind');
  auditTrail.auditStrict('a', event);
  const stored = getSqlite().prepare(`SELECT value FROM app_settings WHERE value LIKE 'device:%'`).pluck();
  expect(actors()).toEqual([['system', stored.get(), 'This device', null]]);
});

// The id wins over the email, which stands in when there is none. As an actor the email stays
// untrimmed, while `signedInUserEmail` trims it and turns blanks into null. The text 'null' is
// valid JSON but no profile, so it ends at the device like unreadable text.
it.each([
  ['{"email":" a@b.c "}', ' a@b.c ', 'a@b.c'],
  ['{"id":"u1","email":"   "}', 'u1', null],
  ['{"id":"u1","email":5}', 'u1', null],
  ['no JSON', expect.stringMatching(/^device:/), null],
  ['null', expect.stringMatching(/^device:/), null],
])('reads the profile %s', (profile, actorId, email) => {
  setUserProfileReader(() => profile);
  onTestFinished(() => setUserProfileReader(() => null));
  expect(resolveActor()).toMatchObject({ actorId });
  expect(signedInUserEmail()).toBe(email);
});

it('lets an operation go on that could not be recorded, but not a compliance action', () => {
  getSqlite().exec('DROP TABLE audit.audit_events');
  const notes = () => getSqlite().prepare('SELECT value FROM app_settings WHERE key = ?').pluck().all('note');
  const change = (audit: () => unknown) =>
    getSqlite().transaction(() => {
      getSqlite().exec(`REPLACE INTO app_settings VALUES ('note', 'kept', '')`);
      audit();
    });
  // The error leaves the callback, so the note is rolled back together with the event.
  expect(change(() => auditTrail.auditStrict('a', event))).toThrow('audit_events');
  expect(notes()).toEqual([]);
  change(() => expect(auditTrail.auditLenient('a', event)).toBeNull())();
  expect(notes()).toEqual(['kept']);
});

it('keeps of an object what is short and flat', () => {
  const source = {
    name: 'n'.repeat(201),
    title: 't'.repeat(200),
    steps: [1, 2, 3],
    options: { a: 1 },
    error: null,
    done: false,
    secret: 'x',
  };
  // 200 characters are still kept whole, 201 leave only their length. Null is skipped but false is
  // kept, and `secret` is absent because it was not named.
  expect(snapshot(source, ['name', 'title', 'steps', 'options', 'error', 'done'])).toEqual({
    name_length: 201,
    title: 't'.repeat(200),
    steps_count: 3,
    options_count: 1,
    done: false,
  });
});
