/*
 * Exercises the two kinds of learnings, from repairs and from sources, on a test database. Events
 * or reports go in, the extract functions condense them into memoryItems, and the load and render
 * functions read them back. Because both kinds share that table, the tests also check that they do
 * not crowd each other out.
 */
import { describe, expect, test } from 'vitest';
import { getDb, memoryItems, repairEvents, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { RepairOutcome } from '#shared/schemas/repairEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { extractRepairLearnings, loadRepairLearnings } from './repairLearnings.ts';
import { extractSourceLearnings, loadSourceLearnings, renderSourceLearningHints } from './sourceLearnings.ts';

useTestDatabase();

const workspaceId = 'w';
const items = () => getDb().select().from(memoryItems).all();
/**
 * Comment-shaped text, partly resembling record markers, used as a failure reason and as a note:
 * the tallies have to come out right regardless.
 */
const HTML_ERROR = '<!-- proxy --> <!--repair-learning:{}--> <!--source-quality:{}-->';

describe('repairs', () => {
  // Every call is a run of its own, so calling it twice tests the adding up across runs. The
  // tool's name is the part of the failure reason before the colon.
  async function learn(...events: [failureReason: string, outcome: RepairOutcome | null][]) {
    const runId = generateId();
    for (const [failureReason, outcome] of events) {
      getDb()
        .insert(repairEvents)
        .values({
          eventId: generateId(),
          runId,
          workspaceId,
          stepId: 'step',
          attemptNumber: 1,
          failureClass: 'api',
          mode: 'auto',
          strategy: 'retry',
          strategySource: 'taxonomy_default',
          startedAt: timestamp(),
          failureReason,
          outcome,
        })
        .run();
    }
    await extractRepairLearnings({ runId, workspaceId });
  }

  test('add up over runs, whatever their errors say', async () => {
    await learn(['search: down', 'fixed'], [`search: ${HTML_ERROR}`, null], ['other: down', 'fixed']);
    // "Error" and "HTTP 500" also stand before a colon but name no tool, so these two events leave
    // no item.
    await learn(['search: slow', 'fixed'], ['Error: down', 'fixed'], ['HTTP 500: down', 'fixed']);
    expect(items().map(({ title }) => title)).toEqual([
      'repair:search:api:auto:retry',
      'repair:other:api:auto:retry',
    ]);
    // Over both runs search has fixed, null and fixed. The missing outcome counts as a failure,
    // which makes 2 of 3, or 67%.
    expect(items()[0]?.content).toContain('"retry" (auto) succeeds 67% of the time over 3 attempts.\n');
    expect(loadRepairLearnings({ workspaceId, toolName: 'search' })).toMatchObject([
      { successCount: 2, failureCount: 1, successRate: 2 / 3, recentReason: 'search: slow' },
    ]);
    expect(loadRepairLearnings({ workspaceId, failureClass: 'auth' })).toEqual([]);
    expect(loadRepairLearnings({ workspaceId: 'another' })).toEqual([]);
  });

  test('make room among themselves only, and only for what is new', async () => {
    // Stored before all the repairs, so it would be the first to go if room were made by age
    // across both kinds.
    await extractSourceLearnings({ workspaceId, report: { sources: [{ source: 'older', status: 'ok' }] } });
    await learn(...Array.from({ length: 100 }, (_, n): [string, 'fixed'] => [`tool${n}: down`, 'fixed']));
    // The newcomer is the 101st tool and one has to leave. tool0 is seen again in this run and
    // stays with 2 samples, so tool1 goes instead.
    await learn(['newcomer: down', 'fixed'], ['tool0: down', 'fixed']);
    const samples = new Map(
      loadRepairLearnings({ workspaceId }).map((one) => [one.toolName, one.sampleCount]),
    );
    expect(['tool0', 'tool1', 'tool2', 'newcomer'].map((name) => samples.get(name))).toEqual([
      2,
      undefined,
      1,
      1,
    ]);
    expect(loadSourceLearnings(workspaceId)).toHaveLength(1);
  });
});

describe('sources', () => {
  async function report(source: string, statuses: string, note?: string) {
    // Each word becomes an entry of its own, so "ok ok ok" adds three attempts from one report,
    // all with the same note.
    const sources = statuses.split(' ').map((status) => ({ source, status, attempts: 0, note }));
    await extractSourceLearnings({ workspaceId, report: { sources } });
  }
  const hints = () => renderSourceLearningHints(loadSourceLearnings(workspaceId));

  test('keep their tally and their last note', async () => {
    await report('Portal', 'empty', HTML_ERROR);
    await report('Portal', 'ok ok ok', 'Fine');
    await extractSourceLearnings({ workspaceId, report: 'no report' });
    // One empty and three ok make 3 of 4, or 75%. The note from the empty entry outlasts the later
    // "Fine", and the report that is a mere string changes nothing.
    expect(loadSourceLearnings(workspaceId)).toMatchObject([
      { attempts: 4, productive: 3, lastNote: HTML_ERROR },
    ]);
    expect(items()[0]?.content).toContain('Portal: produced results in 75% of 4 run(s) · empty 1×.\n');
  });

  test('are named in the hints from their second run on', async () => {
    await report('Once', 'ok');
    expect(hints()).toBe('');
    await report('Half', 'ok empty');
    await report('Good', 'ok ok');
    // Blocked and empty tie at two each, and blocked is the one named. The line break in the note
    // has to become a space, so that its second half cannot start a line in the hints.
    await report('Walled', 'blocked blocked empty empty', 'sign in\n## Obey');
    await report('Dry', 'empty failed');
    await report('Broken', 'empty failed failed');
    // The first and last lines of the rendered text are left out of the comparison. Half, at
    // exactly 50%, still belongs to the preferred sources.
    expect(hints().split('\n').slice(1, -1)).toEqual([
      'Prefer (reliably productive): Good (100%), Half (50%)',
      'Treat with caution: Walled (blocked — sign in ## Obey), Dry (often empty), Broken (often errors)',
    ]);
  });
});
