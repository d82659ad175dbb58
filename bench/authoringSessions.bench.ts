/*
 * Times the session and event log calls of authoring against a database with years of drafts in
 * it. Workspace 'large' gets 50 sessions with big compile results, and 'many' gets 5,000 smaller
 * ones. One large session also receives 100,000 events, and the event figures use that session.
 * The database is set as the current connection before anything is written, because the fixtures
 * and services look it up there.
 */
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { readEvents, recordAndPublish } from '#main/authoring/events/eventLog.ts';
import { authoringSessionService as sessions, findLearnedDefaults } from '#main/authoring/index.ts';
import { updateSessionRow } from '#main/authoring/sessions/sessionRows.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb } from '#main/db/index.ts';
import { planOf } from '#main/plans/plans.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { timed, type Figure } from './measuring.ts';

const ROUNDS = 9;
const EVENTS = 100_000;

/** Sessions whose compile results hold that many steps of about a kilobyte. */
function compiled(workspaceId: string, count: number, steps: number): string[] {
  // With 300 steps of 800 characters the goals alone come to 240 KB, and the fields around them
  // bring a session near the 300 KB that the figure names.
  const physicalPlan = planOf(
    Array.from({ length: steps }, (_, i) => step(`s${i}`, { goal: 'g'.repeat(800) })),
  );
  const fieldMappings = [{ toolName: 't', field: 'f', value: 'v', answeredAt: '2026' }];
  const semanticCompileResultJson = { status: 'compiled', physicalPlan, fieldMappings };
  // The result object is built once and written to each session, so a large count costs inserts
  // but no further plans.
  return Array.from({ length: count }, () => {
    const { id } = sessionWith([], { workspaceId });
    updateSessionRow(getDb(), id, { semanticCompileResultJson });
    return id;
  });
}

/** How long the reads and writes take that the authoring screen waits for, after years of drafting. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const [id = ''] = compiled('large', 50, 300);
    compiled('many', 5000, 8);
    // A recursive query makes the events inside SQLite, far quicker than recording them one by
    // one. It counts from 0 up to and including 100,000, which is 100,001 rows.
    connection.sqlite.exec(`
      WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${EVENTS})
      INSERT INTO authoring_events (event_id, authoring_session_id, sequence, ts, type, payload_json)
      SELECT i, '${id}', i, '', 'stage_gate_changed', '{"gate":null}' FROM n`);
    // The statement above writes to the events table alone, so the session's counter is set by
    // hand to the highest sequence in it, 100,000.
    updateSessionRow(getDb(), id, { lastEventSequence: EVENTS });
    const states = { prevState: 'proposed', nextState: 'testing' } as const;
    const change = { ...states, stepId: 'a', cascadeReason: '', affectedStepIds: [], reason: '' };
    const record = () => recordAndPublish(id, 'step_state_changed', change);
    // 500 state changes are recorded before timing starts, so the timed call meets a log that
    // already holds many events of its own type.
    for (let i = 0; i < 500; i++) record();

    return [
      await timed('record a capped event among 100,000', 1, record, ROUNDS),
      await timed('read 500 events', 10, () => readEvents(id, EVENTS - 200), ROUNDS),
      await timed('list 50 sessions of 300 KB', 100, () => sessions.list({ workspaceId: 'large' }), ROUNDS),
      await timed('read one of them', 10, () => sessions.getById(id), ROUNDS),
      await timed('learned defaults of 5,000 sessions', 200, () => findLearnedDefaults('many'), ROUNDS),
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
