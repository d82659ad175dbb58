/*
 * Collects the owner's meetings of today and tomorrow from the connected calendars and sorts them
 * into two lists. The known connections are split into readable and signed-out ones, the readable
 * ones are asked in parallel, and their answers are merged, freed of repeats and ordered by
 * instant. Throughout, null stands for a calendar that failed and an empty list for one without
 * events; the error, the `missing` names and the merge all depend on that difference. A connection
 * that is still starting is asked again after a delay.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { and, eq, isNotNull, or } from 'drizzle-orm';
import { getIntegrationId, mcpBridge, NOT_YET_CONNECTED } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgendaEvent, HomeAgenda } from '#shared/home/index.ts';
import { demoHomeAgenda } from './demoHomeAgenda.ts';

const log = createLogger('agenda');

const CALENDAR_INTEGRATION_IDS = new Set(['google-workspace', 'microsoft-365']);
const AGENDA_TOOL = 'calendar_agenda';
/** Connections start with the application, and the first agenda is asked for at once. */
const STARTUP_RETRY_DELAYS_MS = [1000, 3000, 6000];

/**
 * The meetings of today and tomorrow, of all calendars together. One that fails does not spoil the others, unless they
 * are empty: the day would look free.
 */
export async function getTodayAgenda(workspaceId: string): Promise<HomeAgenda> {
  // Comes first, so the demonstration touches neither the database nor a calendar.
  if (process.env.TAVRIN_HOME_DEMO === '1') return demoHomeAgenda();
  const known = calendarConnections();
  const calendars = known.filter(({ status }) => status === 'connected');
  const signedOut = known.filter(({ status }) => status !== 'connected').map(({ name }) => name);
  const [first, second] = calendars;
  // Accounts exist but none can be read. `connected` is true here so that this differs from having
  // no calendar at all; the names in `missing` tell which ones need signing in.
  if (!first && signedOut.length > 0) {
    return { connected: true, accountLabel: null, missing: signedOut, today: [], tomorrow: [] };
  }
  if (!first) {
    log.debug({ workspaceId }, 'No calendar-capable connection — rail stays hidden');
    return { connected: false, accountLabel: null, today: [], tomorrow: [] };
  }
  // Three midnights bound two days: the window runs from the first to the third, and the second
  // divides today from tomorrow.
  const [todayStart, tomorrowStart, tomorrowEnd] = [0, 1, 2].map(localMidnight) as [Date, Date, Date];
  const window = [todayStart.toISOString(), tomorrowEnd.toISOString()] as const;
  log.debug({ workspaceId, connections: calendars.map(({ id }) => id), window }, "Fetching today's agenda");

  // Each callback catches its own failure, so one calendar cannot reject the whole. The answers
  // keep the order of `calendars`, which the lookup by index further down needs.
  const answers = await Promise.all(
    calendars.map(async ({ id, disabledTools }) => {
      // An empty list, not null: a tool that was switched off is neither a failure nor missing.
      if (disabledTools?.includes(AGENDA_TOOL)) return [];
      try {
        return await fetchOneConnection(id, ...window);
      } catch (err) {
        log.warn(
          { err, workspaceId, connectionId: id },
          'Calendar agenda fetch failed for one connection — contributing zero events',
        );
        return null;
      }
    }),
  );
  // [null, []] throws, since the free day is not certain. [null, [meeting]] goes on and names the
  // failed calendar, and [[], []] is a day that really is free.
  if (answers.includes(null) && answers.every((events) => !events?.length)) {
    throw new ServiceError(
      'INTERNAL_SERVER_ERROR',
      'Your calendar could not be read. Try again in a moment.',
    );
  }
  const missing = [
    ...signedOut,
    ...calendars.flatMap(({ name }, index) => (answers[index] === null ? [name] : [])),
  ];
  const startOf = ({ startIso }: AgendaEvent) => Date.parse(startIso);
  // By the instant: calendars write their times in different zones.
  const events = withoutRepeats(answers.flatMap((found) => found ?? [])).toSorted(
    (one, other) => startOf(one) - startOf(other),
  );
  // Only the upper bound is tested, so a meeting that began before today and is still in the
  // answer counts as today.
  const isToday = (event: AgendaEvent) => startOf(event) < tomorrowStart.getTime();
  const today = events.filter(isToday);
  const tomorrow = events.filter((event) => !isToday(event));
  const accountLabel = second ? `${calendars.length} calendars` : first.name;
  log.info({ workspaceId, today: today.length, tomorrow: tomorrow.length }, "Today's agenda fetched");
  // Spreading false adds nothing, so the `missing` key is present only when there are names to
  // show.
  return { connected: true, accountLabel, ...(missing.length > 0 && { missing }), today, tomorrow };
}

/** A meeting to which several of the owner's addresses were invited stands in each of their calendars. */
function withoutRepeats(events: AgendaEvent[]): AgendaEvent[] {
  // Parsing makes one instant in two zones equal. An end that cannot be parsed becomes null in the
  // JSON, so two such copies still match.
  const keyOf = ({ title, startIso, endIso }: AgendaEvent) =>
    JSON.stringify([title, Date.parse(startIso), Date.parse(endIso)]);
  // A Map keeps the last entry of a key. Reversing first makes that the earliest event in the
  // list, from the calendar that was listed first.
  const firsts = new Map(events.toReversed().map((event) => [keyOf(event), event]));
  // Compares connections, not events. If one calendar holds two equal meetings and a later one
  // holds a third, the first two stay and only the third goes.
  return events.filter((event) => firsts.get(keyOf(event))?.connectionId === event.connectionId);
}

/** Of all workspaces: the owner has one day. One that was signed in before counts until it is removed. */
const calendarConnections = () =>
  getDb()
    .select({
      id: connections.id,
      name: connections.name,
      status: connections.status,
      config: connections.config,
      revoked: connections.revoked,
      disabledTools: connections.disabledTools,
    })
    .from(connections)
    .where(
      or(
        eq(connections.status, 'connected'),
        and(eq(connections.status, 'needs_reauth'), isNotNull(connections.oauthScopes)),
      ),
    )
    .all()
    .filter(
      ({ config, revoked }) => !revoked && CALENDAR_INTEGRATION_IDS.has(getIntegrationId(config) ?? ''),
    );

/** By the calendar, since a day may last 23 or 25 hours. */
function localMidnight(daysFromNow: number): Date {
  const now = new Date();
  // The constructor carries an overflowing day into the next month: day 32 of January is 1
  // February.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysFromNow);
}

/**
 * Asks one calendar, at most four times: the first call and one after each delay, with ten seconds
 * of waiting in all. Events whose start cannot be parsed are dropped, because NaN would upset both
 * the sorting and the split into days.
 */
async function fetchOneConnection(
  connectionId: string,
  timeMin: string,
  timeMax: string,
  attempt = 0,
): Promise<AgendaEvent[]> {
  try {
    const content = await mcpBridge.callTool(connectionId, AGENDA_TOOL, { timeMin, timeMax });
    // An answer without a text block counts as no events, not as a failure.
    const text = content.find((block) => block.type === 'text')?.text ?? '[]';
    const events: unknown = JSON.parse(text);
    if (!Array.isArray(events)) throw new Error('The calendar did not answer with a list of events');
    // Our own servers write them, in the form of the agenda.
    return (events as Omit<AgendaEvent, 'connectionId'>[])
      .filter(({ startIso }) => !Number.isNaN(Date.parse(startIso)))
      .map((event) => ({ ...event, connectionId }));
  } catch (err) {
    // Past the last delay this is undefined, which ends the retries and rethrows the error.
    const delayMs = STARTUP_RETRY_DELAYS_MS[attempt];
    // Recognised by the message text, so NOT_YET_CONNECTED has to remain part of what the bridge
    // throws. Other errors, such as invalid JSON, are rethrown at once.
    const isStarting = err instanceof Error && err.message.includes(NOT_YET_CONNECTED);
    if (!isStarting || delayMs === undefined) throw err;
    log.debug({ connectionId, attempt, delayMs }, 'Connection not ready yet (cold-boot race) — retrying');
    await wait(delayMs);
    return fetchOneConnection(connectionId, timeMin, timeMax, attempt + 1);
  }
}
