import { eq } from 'drizzle-orm';
import { expect, it, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { connections, getDb } from '#main/db/index.ts';
import { mcpBridge, NOT_YET_CONNECTED } from '#main/connections/index.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getTodayAgenda } from './getTodayAgenda.ts';

useTestDatabase();
const gmail = useGmail();
const EVENTS = '/calendar/v3/calendars/primary/events';

/** Of the day so many days from now, by the clock of this computer. */
const at = (days: number, hours: number, minutes = 0) =>
  new Date(new Date(new Date().setDate(new Date().getDate() + days)).setHours(hours, minutes, 0, 0));
/** The same instant as a calendar far in the west writes it. */
const inHawaii = (time: Date) =>
  new Date(time.getTime() - 10 * 3_600_000).toISOString().replace('Z', '-10:00');

/**
 * The summary doubles as the id, since these tests tell events apart by title.
 */
const event = (summary: string, dateTime: string) => ({ summary, id: summary, start: { dateTime } });
const titles = (events: { title: string }[]) => events.map(({ title }) => title);

/**
 * `more` is spread last, so a test can override the status as well as add columns.
 */
const addCalendar = (id: string, more = {}) =>
  addConnection(
    id,
    { transport: 'builtin', integrationId: 'microsoft-365' },
    { status: 'connected', ...more },
  );

it('joins all calendars by the time of day, whatever zone each writes and whichever of them fails', async () => {
  // Deliberately out of order. On a computer set to UTC, "Baking" at 9:00 is written as 23:00 of
  // the day before with -10:00, so sorting the texts instead of the instants would put it ahead of
  // "Delivery" at 8:00.
  gmail.others[EVENTS] = {
    items: [
      event('Midnight call', at(1, 0).toISOString()),
      event('Late shift', at(0, 23, 30).toISOString()),
      event('Baking', inHawaii(at(0, 9))),
      event('Delivery', at(0, 8).toISOString()),
    ],
  };
  // Another workspace gets the same agenda, because connections are not filtered by workspace.
  // This must run before more calendars are added: with a single one the label is its name, not a
  // count.
  expect(await getTodayAgenda('elsewhere')).toMatchObject({
    connected: true,
    accountLabel: 'Google Workspace',
  });

  // Three ways of giving no events: 'broken' fails, 'off' has its agenda tool disabled, and
  // 'revoked' is left out from the start. The label therefore counts three calendars, the Gmail
  // one, 'broken' and 'off'.
  addCalendar('broken');
  addCalendar('off', { disabledTools: ['calendar_agenda'] });
  addCalendar('revoked', { revoked: 1 });
  // Bound before the spy replaces the method; otherwise the pass-through below would call the spy
  // itself without end.
  const call = mcpBridge.callTool.bind(mcpBridge);
  const asked = vi.spyOn(mcpBridge, 'callTool').mockImplementation(async (id, ...rest) => {
    if (id === GMAIL_CONNECTION) return call(id, ...rest);
    throw new Error('The calendar is closed');
  });
  const { accountLabel, missing, today, tomorrow } = await getTodayAgenda('default');
  expect(accountLabel).toBe('3 calendars');
  // Only 'broken' is missing. A disabled tool is the owner's choice and not a failure, so 'off' is
  // not named.
  expect(missing).toEqual([
    getDb().select().from(connections).where(eq(connections.id, 'broken')).get()?.name,
  ]);
  expect(titles(today)).toEqual(['Delivery', 'Baking', 'Late shift']);
  expect(titles(tomorrow)).toEqual(['Midnight call']);
  expect(today[0]).toMatchObject({ connectionId: GMAIL_CONNECTION });
  // 'off' and 'revoked' were not asked at all, and 'broken' was asked once: only an error saying
  // that the connection is not yet connected leads to a retry.
  expect(asked.mock.calls.map(([id]) => id).toSorted()).toEqual(['broken', GMAIL_CONNECTION]);
});

it('does not pass an unreadable calendar off as a free day', async () => {
  // 'off' contributes an empty list and the Gmail calendar fails. With no event from either, the
  // result must be an error and not an empty day.
  addCalendar('off', { disabledTools: ['calendar_agenda'] });
  vi.spyOn(mcpBridge, 'callTool').mockRejectedValue(new Error('The calendar is closed'));
  await expect(getTodayAgenda('default')).rejects.toThrow('calendar could not be read');
});

it('asks a connection again that is still starting', async () => {
  const answer = JSON.stringify([{ title: 'Tasting', startIso: at(0, 12).toISOString() }]);
  // The first call fails with the text the retry looks for, the second succeeds. No fake timers
  // are set here, so the test really waits the first delay of one second.
  vi.spyOn(mcpBridge, 'callTool')
    .mockRejectedValueOnce(new Error(`This connection is ${NOT_YET_CONNECTED}.`))
    .mockResolvedValue([{ type: 'text', text: answer }]);
  expect(titles((await getTodayAgenda('default')).today)).toEqual(['Tasting']);
});

it('does not forget the calendar of an account that is signed out', async () => {
  // Has no where clause, so it changes every connection. The scopes decide: a list marks an
  // account that was signed in before, null one that does not count.
  const signOut = (oauthScopes: string[] | null) =>
    getDb().update(connections).set({ status: 'needs_reauth', oauthScopes }).run();
  signOut(['calendar']);
  // `connected` stays true although nothing can be read, and the account is named as missing.
  expect(await getTodayAgenda('default')).toMatchObject({ connected: true, missing: ['Google Workspace'] });
  signOut(null);
  expect(await getTodayAgenda('default')).toMatchObject({ connected: false });
});

it('shows a meeting once that stands in two calendars', async () => {
  addCalendar('second');
  const meeting = { title: 'Tasting', startIso: at(0, 12).toISOString(), endIso: at(0, 13).toISOString() };
  // The same start written in two zones. Comparing the texts would keep both meetings; comparing
  // the parsed instants keeps one.
  const twice = [meeting, { ...meeting, startIso: inHawaii(at(0, 12)) }];
  vi.spyOn(mcpBridge, 'callTool').mockImplementation(async (id) => [
    { type: 'text', text: JSON.stringify([twice[id === 'second' ? 1 : 0]]) },
  ]);
  expect(titles((await getTodayAgenda('default')).today)).toEqual(['Tasting']);
});

it('says so when no calendar is connected', async () => {
  // 'disconnected' passes neither branch of the query, so no calendar is known and the answer has
  // no `missing` key.
  getDb().update(connections).set({ status: 'disconnected' }).run();
  const nothing = { connected: false, accountLabel: null, today: [], tomorrow: [] };
  expect(await getTodayAgenda('default')).toEqual(nothing);
});

it('shows the demonstration without asking anybody', async () => {
  vi.stubEnv('TAVRIN_HOME_DEMO', '1');
  const { today, tomorrow } = await getTodayAgenda('default');
  // The ids prove the source: they exist only in the demonstration. A meeting that has already
  // ended stays in the list.
  expect([...today, ...tomorrow].map(({ id }) => id)).toEqual([
    'demo-ended',
    'demo-now',
    'demo-next',
    'demo-tomorrow',
  ]);
});
