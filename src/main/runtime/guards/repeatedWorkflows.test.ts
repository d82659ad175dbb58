/*
 * Checks when an agent may start a workflow that was started before with the same inputs. Each
 * test adds earlier runs to the database, scripts the model's calls of run_playbook, and counts
 * which of them reach the tool and which are put to the owner. The tests cover a run that is taken
 * up again, a call that leaves out its inputs, and a chat.
 */
import { expect, onTestFinished, test } from 'vitest';
import { inputGates, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { addRun, SESSION, useTestRuntime, useTool } from '../runtime.fixture.ts';
import { useOwner } from './misledAgent.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

test('an agent that begins anew does not start a workflow again that its run had started', async () => {
  addRun({ id: 'run' });
  // The calls below give only `to`. The guard compares just the inputs that a call has, so the
  // extra `day` does not make this another workflow.
  const sent = { parentRunId: 'run', playbookId: 'reminders', inputs: { to: 'Ada', day: 'Monday' } };
  addRun({ ...sent, id: 'earlier', status: 'completed' });
  // A failed run does not count as started, so Eve's may be started again.
  addRun({ ...sent, id: 'broken', status: 'failed', inputs: { to: 'Eve' } });
  const started: unknown[] = [];
  useTool({
    name: 'run_playbook',
    sideEffects: 'external_write',
    async execute({ inputs }, { trace }) {
      // push answers the new length, so the ids are 'new 1', 'new 2' and so on.
      const runId = `new ${started.push(inputs)}`;
      addRun({ ...sent, id: runId, inputs: inputs as Record<string, unknown> });
      // The guard leaves out runs that the trace of the same turn shows as started, which lets the
      // second call for Bob through.
      trace.push({ type: 'run_started', runId, playbookId: 'reminders', playbookName: '' });
    },
  });
  const asked: unknown[] = [];
  // An owner who notes each request and rejects it.
  const owner: Partial<InputGates> = {
    openDurableChatGate: ({ props }) => void asked.push(props),
    resolveInputGate: async () => ({ resolved: true, answer: '{"action":"reject"}' }),
  };
  onTestFinished(provide(inputGates, owner as InputGates));

  // The first turn has nobody to ask, the second has the owner. Both belong to the same run, so
  // the second meets the workflows that the first has started.
  for (const unattended of [true, false]) {
    for (const to of ['Ada', 'Bob', 'Bob', 'Eve']) {
      models.reply({ calls: [{ name: 'run_playbook', input: { playbookId: 'reminders', inputs: { to } } }] });
    }
    models.reply('Done.');
    await t.ask('Remind them.', { runId: 'run', autoApproveTools: true, unattended });
  }
  // All from the first turn: Ada's was completed before, Bob's is started twice within the turn,
  // and Eve's had failed.
  expect(started).toEqual([{ to: 'Bob' }, { to: 'Bob' }, { to: 'Eve' }]);
  // Their work is done or under way, so nothing of the run is missing.
  expect(JSON.stringify(t.of('tool_result'))).not.toContain('heldBack');
  // All four calls of the second turn are repeats by then, and the unattended turn asked nothing.
  expect(asked).toHaveLength(4);
  expect(asked[0]).toMatchObject({ reason: expect.stringContaining('once more') as string });
});

test('one that is started without inputs is another where its own values differ from those of before', async () => {
  const text = { id: 'i', type: 'text', label: '', required: true } as const;
  // A call without inputs is compared by these values: region 'north' counts, while the default
  // for the day holds a placeholder and is left out.
  const inputs = [
    { ...text, kind: 'constant', name: 'region', value: 'north' },
    { ...text, kind: 'prompt', name: 'day', defaultValue: '{{today}}' },
  ] as const;
  getDb()
    .insert(playbooks)
    .values({
      id: 'reminders',
      workspaceId: 'w',
      name: '',
      defaultAgentId: 'sam',
      createdAt: '',
      lastModified: '',
      inputs: [...inputs],
    })
    .run();
  addRun({ id: 'run' });
  const sent = { parentRunId: 'run', playbookId: 'reminders' };
  // Differs in region from the playbook's own 'north', so the first call below is no repeat.
  addRun({ ...sent, id: 'south', inputs: { region: 'south', day: '2026-03-05' } });
  let started = 0;
  // Adds no run to the database, so the second call is judged by the rows that the test adds
  // itself.
  useTool({ name: 'run_playbook', sideEffects: 'external_write', execute: async () => ++started });
  const startAgain = async () => {
    models.reply({ calls: [{ name: 'run_playbook', input: { playbookId: 'reminders' } }] });
    models.reply('Done.');
    await t.ask('Remind them.', { runId: 'run', autoApproveTools: true, unattended: true });
  };
  await startAgain();
  expect(started).toBe(1);
  // Now the region matches and the day is not compared, so the unattended call is refused and the
  // count stays at 1.
  addRun({ ...sent, id: 'north', inputs: { region: 'north', day: '2026-03-05' } });
  await startAgain();
  expect(started).toBe(1);
});

test('a chat asks before it starts a workflow again that is still at work, whatever was allowed', async () => {
  const sent = { parentChatSessionId: SESSION, playbookId: 'reminders', inputs: { to: 'Ada' } };
  // Without a run id the guard goes by the chat session, and there only workflows that are queued
  // or executing count. Ada's is running; Bob's is completed and may start again.
  addRun({ ...sent, id: 'at work', status: 'running' });
  addRun({ ...sent, id: 'done', status: 'completed', inputs: { to: 'Bob' } });
  const started: unknown[] = [];
  useTool({
    name: 'run_playbook',
    sideEffects: 'external_write',
    execute: async ({ inputs }) => started.push(inputs),
  });
  const asked = useOwner('reject');
  for (const to of ['Ada', 'Bob'])
    models.reply({ calls: [{ name: 'run_playbook', input: { playbookId: 'reminders', inputs: { to } } }] });
  models.reply('Done.');
  // Automatic approval does not cover a repeat: the guard asks each time.
  await t.ask('Go on.', { autoApproveTools: true });
  expect(started).toEqual([{ to: 'Bob' }]);
  expect(asked).toMatchObject([{ reason: expect.stringContaining('still at work') as string }]);
});
